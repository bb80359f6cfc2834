// Table-driven state machines. The table contains only handlers, no next states: a handler sets the new state itself.
#pragma once

#include "ql_wifi/records/state_machine.h"

#include <span>

struct StateMachineRow {
    u32 state, message;
    STATE_MACHINE_FUNC action;
};
constexpr u32 ANY_STATE = ~0u; // StateMachineRow::state of a row that applies in every state

// Initialises a machine with handlers from rows. `table` has states x messages cells, and belongs to the caller.
// Messages without a row are dropped.
void init_state_machine(STATE_MACHINE *, STATE_MACHINE_FUNC *table, u32 states, u32 messages,
                        std::span<const StateMachineRow> rows, u32 first_state = 0, u32 first_msg = 0);

// Initialises a machine whose cells all contain default_action. `table` has states x messages cells, and belongs to the
// caller. first_msg is the number of the message in column 0.
void StateMachineInit(STATE_MACHINE *, STATE_MACHINE_FUNC *table, u32 states, u32 messages,
                      STATE_MACHINE_FUNC default_action, u32 first_state, u32 first_msg);
// Does nothing if the state or message is outside the table.
void StateMachineSetAction(STATE_MACHINE *, u32 state, u32 msg, STATE_MACHINE_FUNC);
// Calls the handler for the state and the element's message. Does nothing if the state or message is outside the table,
// or if the machine was not initialised.
void StateMachinePerformAction(VSMP_ADAPTER *, const STATE_MACHINE *, MLME_QUEUE_ELEM *, u32 state);
void Drop(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // a handler that ignores the message
