// The two roles in a WPS exchange. The registrar sends the network settings, and the enrollee receives them.
// WscEapRegistrarAction() and WscEapEnrolleeAction() handle an accepted message (wsc_exchange.h) and send the response.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct WSC_EVENT;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;

// Returns the event that carries our response to a message of the daemon.
WSC_EVENT make_response_event_for_daemon(const VSMP_ADAPTER *, const MLME_QUEUE_ELEM *);

// True: the WPS window is still open for a station. The user has pressed the push button, or has entered a PIN that no
// BSS has disclosed yet (is_pin_disclosed).
bool may_admit_enrollee(const WSC_CTRL &);
void WscEapRegistrarAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8 msg_type, MAC_TABLE_ENTRY *, WSC_CTRL *);
// The peer is a station or a root access point. If the MAC_TABLE_ENTRY is null, the peer is an external registrar,
// whose messages the daemon delivers.
void WscEapEnrolleeAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8 msg_type, MAC_TABLE_ENTRY *, WSC_CTRL *);
