// Block-ack sessions and the reordering of received frames.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct TR_ENTRY;

void BATableInit(VSMP_ADAPTER *);      // no sessions
void ba_timeout_flush(VSMP_ADAPTER *); // releases frames that waited too long; clears ba_flush_pending
int ba_reordering_resource_init(VSMP_ADAPTER *, u32 blocks); // TRUE or FALSE
void ba_reordering_resource_release(VSMP_ADAPTER *);

void VSMP_BASetup(VSMP_ADAPTER *, TR_ENTRY *, u8 user_priority); // as originator, if it may have one
void BAOriSessionSetUp(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 tid, u16 timeout, u32 delay_ms, u8 forced);
void BAOriSessionTearDown(VSMP_ADAPTER *, u8 wcid, u8 tid, u8 passive, u8 force_send);
void BARecSessionTearDown(VSMP_ADAPTER *, u8 wcid, u8 tid, u8 passive); // passive: the peer ended it
void BASessionTearDownALL(VSMP_ADAPTER *, u8 wcid);                     // of a station that goes
void ORIBATimerTimeout(VSMP_ADAPTER *);                                 // once a second
