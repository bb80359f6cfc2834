// The two ends of an exchange: who hands out the settings, and who gets them.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct WSC_EVENT;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;

WSC_EVENT answer_to_daemon(const VSMP_ADAPTER *, const MLME_QUEUE_ELEM *); // to its message

void WscEapRegistrarAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8 msg_type, MAC_TABLE_ENTRY *, WSC_CTRL *);
void WscEapEnrolleeAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8 msg_type, MAC_TABLE_ENTRY *,
                          WSC_CTRL *); // null: daemon
