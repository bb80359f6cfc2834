#include "ql_wifi/embedded/common/tasks/state_machine.h"

static STATE_MACHINE_FUNC *find_handler_cell(const STATE_MACHINE *machine, u32 state, u32 msg)
{
    const u32 column = msg - machine->Base; // a message below Base wraps to a large number, which the next test rejects
    if (state >= machine->NrState || column >= machine->NrMsg)
        return nullptr;
    return &machine->TransFunc[state * machine->NrMsg + column];
}

void StateMachineInit(STATE_MACHINE *machine, STATE_MACHINE_FUNC *table, u32 states, u32 messages,
                      STATE_MACHINE_FUNC default_action, u32 first_state, u32 first_msg)
{
    machine->Base = first_msg;
    machine->NrState = states;
    machine->NrMsg = messages;
    machine->CurrState = first_state;
    machine->TransFunc = table;
    for (u32 i = 0; i < states * messages; i++)
        table[i] = default_action;
}

void StateMachineSetAction(STATE_MACHINE *machine, u32 state, u32 msg, STATE_MACHINE_FUNC action)
{
    if (STATE_MACHINE_FUNC *at = find_handler_cell(machine, state, msg))
        *at = action;
}

void init_state_machine(STATE_MACHINE *machine, STATE_MACHINE_FUNC *table, u32 states, u32 messages,
                        std::span<const StateMachineRow> rows, u32 first_state, u32 first_msg)
{
    StateMachineInit(machine, table, states, messages, Drop, first_state, first_msg);
    for (const StateMachineRow &row : rows)
        for (u32 state = 0; state < states; state++)
            if (row.state == ANY_STATE || row.state == state)
                StateMachineSetAction(machine, state, row.message, row.action);
}

void StateMachinePerformAction(VSMP_ADAPTER *pAd, const STATE_MACHINE *machine, MLME_QUEUE_ELEM *elem, u32 state)
{
    const STATE_MACHINE_FUNC *at = find_handler_cell(machine, state, elem->MsgType);
    if (at && *at)
        (*at)(pAd, elem);
}

void Drop(VSMP_ADAPTER *, MLME_QUEUE_ELEM *) {}
