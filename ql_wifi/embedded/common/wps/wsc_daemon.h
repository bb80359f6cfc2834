// Messages between the driver and the WPS daemon. The daemon connects the access point with external registrars on the
// wired network. Such a registrar can configure the access point, or a station by messages that the access point
// relays.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;

enum : u16 { WSC_OPCODE_UPNP_DATA = 0x11, WSC_OPCODE_UPNP_MGMT = 0x12, WSC_OPCODE_UPNP_CTRL = 0x13 };

struct WSC_EVENT {
    u16 type, flags; // type: WSC_OPCODE_UPNP_*
    u32 event_id;    // number of the daemon's message to which this event responds. 0: the event is no response
    u32 registrar_id;
    const u8 *peer; // MAC address of the peer. Null: the event is not sent
};
// Sends an event to the daemon. True: it was sent.
bool WscSendUPnPMessage(VSMP_ADAPTER *, u8 entry_if_idx, const WSC_EVENT &, std::span<const u8> data);
void WscSendUPnPConfReqMsg(VSMP_ADAPTER *, u32 apidx); // does nothing

void WscEapApProxyAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8 msg_type, MAC_TABLE_ENTRY *, WSC_CTRL *);
// Opens a WPS window that the user has not requested, for a registrar that begins to configure the BSS. False: WPS is
// off.
bool WscGetConfWithoutTrigger(VSMP_ADAPTER *, WSC_CTRL *, u8 from_daemon);

// Timer handlers. UPnPMsgTimer: an external registrar no longer responds to this access point. M2DTimer: no registrar
// has sent M2 to a station.
void WscUPnPMsgTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscM2DTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
