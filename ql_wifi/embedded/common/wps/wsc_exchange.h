// An exchange: what each message does, by the role that the interface takes for it, and how the exchange ends.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;

void WscEAPAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void WscEAPOLStartAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void WscEAPOLTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscTimeOutProcess(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u32 state, WSC_CTRL *);
void WscDelWPARetryTimer(VSMP_ADAPTER *, WSC_CTRL *); // no handshake begins while the peer is being set up
