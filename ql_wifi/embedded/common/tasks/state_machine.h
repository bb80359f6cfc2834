// State machines as tables. An action that wants another state writes it itself.
#pragma once

#include "ql_wifi/records/state_machine.h"

#include <span>

struct StateMachineRow {
    u32 state, message;
    STATE_MACHINE_FUNC action;
};
constexpr u32 ANY_STATE = ~0u; // of a row

// A machine of rows, in the owner's table (states x messages). What no row names is dropped.
void init_state_machine(STATE_MACHINE *, STATE_MACHINE_FUNC *table, u32 states, u32 messages,
                        std::span<const StateMachineRow> rows, u32 first_state = 0, u32 first_msg = 0);

// Every cell of the owner's table (states x messages) becomes default_action; first_msg is the number of column 0.
void StateMachineInit(STATE_MACHINE *, STATE_MACHINE_FUNC *table, u32 states, u32 messages,
                      STATE_MACHINE_FUNC default_action, u32 first_state, u32 first_msg);
void StateMachineSetAction(STATE_MACHINE *, u32 state, u32 msg, STATE_MACHINE_FUNC); // ignored beyond the table
// Nothing happens for a state or message beyond the table, nor on a machine that was not initialised.
void StateMachinePerformAction(VSMP_ADAPTER *, const STATE_MACHINE *, MLME_QUEUE_ELEM *, u32 state);
void Drop(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // the action that does nothing
