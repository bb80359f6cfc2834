// Action frames.
#pragma once

#include "ql_wifi/records/state_machine.h"

void ActionStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

void SendSMPSAction(VSMP_ADAPTER *, u8 wcid, u8 mode); // how many of our receive chains sleep: 0 to 3
void SendBSS2040CoexistMgmtAction(VSMP_ADAPTER *, u8 wcid, u8 bss_idx, u8 info_request);
