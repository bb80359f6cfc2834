// State machine for received EAPOL-Start and EAPOL-Key frames, which start and continue the WPA handshakes.
#pragma once

#include "ql_wifi/records/state_machine.h"

void WpaStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

enum : u32 { // messages of the state machine: the EAPOL packet types
    EAPOL_PACKET_EAP = 0,
    EAPOL_PACKET_START = 1,
    EAPOL_PACKET_LOGOFF = 2,
    EAPOL_PACKET_KEY = 3,
    EAPOL_PACKET_ASF_ALERT = 4,
};
// Offset of the EAPOL packet in a received frame: it follows the 802.11 header and the LLC/SNAP header.
constexpr u32 EAPOL_AT = 32;

// Converts an EAPOL packet type to a message of the state machine. False: the packet type is unknown.
inline bool WpaMsgTypeSubst(u8 eapol_type, u32 *msg_type)
{
    *msg_type = eapol_type;
    return eapol_type <= EAPOL_PACKET_ASF_ALERT;
}
