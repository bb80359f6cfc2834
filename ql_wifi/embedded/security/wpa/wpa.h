// Handshakes over EAPOL.
#pragma once

#include "ql_wifi/records/state_machine.h"

void WpaStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

// The machine's message for an EAPOL packet type. FALSE: none.
inline int WpaMsgTypeSubst(u8 eapol_type, u32 *msg_type)
{
    *msg_type = eapol_type;
    return eapol_type < 5;
}
struct MAC_TABLE_ENTRY;
int MlmeDeAuthAction(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u16 reason, u8 queue); // tells the station, and forgets it
