// Messages to and from the daemon, which speaks for registrars on the wire. The access point relays between such a
// registrar and a station.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;

enum : u16 { WSC_OPCODE_UPNP_DATA = 0x11, WSC_OPCODE_UPNP_MGMT = 0x12, WSC_OPCODE_UPNP_CTRL = 0x13 };

struct WSC_EVENT {
    u16 type, flags; // WSC_OPCODE_UPNP_*
    u32 event_id;    // of the daemon's message that it answers; 0: none
    u32 registrar_id;
    const u8 *peer; // null: nothing is sent
};
int WscSendUPnPMessage(VSMP_ADAPTER *, u8 entry_if_idx, const WSC_EVENT &, std::span<const u8> data); // TRUE: sent
int WscSendUPnPConfReqMsg(VSMP_ADAPTER *, u32 apidx);                                                 // always 0

void WscEapApProxyAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8 msg_type, MAC_TABLE_ENTRY *, WSC_CTRL *);
int WscGetConfWithoutTrigger(VSMP_ADAPTER *, WSC_CTRL *, u8 from_daemon); // TRUE: a run has begun

// Called when the timers of the daemon's exchange run out.
void WscUPnPMsgTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscM2DTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
