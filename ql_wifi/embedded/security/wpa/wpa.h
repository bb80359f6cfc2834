// Handshakes over EAPOL.
#pragma once

#include "ql_wifi/records/state_machine.h"

void WpaStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

enum : u32 { // messages of the machine: the types of EAPOL packets
    EAPOL_PACKET_EAP = 0,
    EAPOL_PACKET_START = 1,
    EAPOL_PACKET_LOGOFF = 2,
    EAPOL_PACKET_KEY = 3,
    EAPOL_PACKET_ASF_ALERT = 4,
};
constexpr u32 EAPOL_AT = 32; // in a received frame: behind the 802.11 and the LLC/SNAP header

// The machine's message for an EAPOL packet type. FALSE: none.
inline int WpaMsgTypeSubst(u8 eapol_type, u32 *msg_type)
{
    *msg_type = eapol_type;
    return eapol_type <= EAPOL_PACKET_ASF_ALERT;
}
