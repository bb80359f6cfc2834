// The two roles in an exchange: the registrar hands out the settings, the enrollee gets them.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct WSC_EVENT;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;

WSC_EVENT make_response_event_for_daemon(const VSMP_ADAPTER *, const MLME_QUEUE_ELEM *); // the daemon's message

void WscEapRegistrarAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8 msg_type, MAC_TABLE_ENTRY *, WSC_CTRL *);
// Without an entry, the peer is the daemon's registrar.
void WscEapEnrolleeAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8 msg_type, MAC_TABLE_ENTRY *, WSC_CTRL *);
