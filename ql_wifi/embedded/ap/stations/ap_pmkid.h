// Keys of stations that logged in by 802.1X before: who comes back with one need not log in again.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// The entry's place in the cache, or -1.
s32 VSMPSearchPMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr);
s32 VSMPValidatePMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr, const u8 *pmkid);
s32 VSMPAddPMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr, const u8 *pmkid, const u8 *pmk); // the oldest yields

void VSMPDeletePMKIDCache(VSMP_ADAPTER *, u8 apidx, s32 idx); // if it is that BSS's
void forget_log_ins(VSMP_ADAPTER *, u8 apidx);                // all of a BSS
void expect_new_log_ins(VSMP_ADAPTER *, WDEV *, u8 why);      // LOG_INS_*: it becomes another network
void meet_new_daemon(VSMP_ADAPTER *);                         // it is to ask about everybody who is there
void VSMPMaintainPMKIDCache(VSMP_ADAPTER *);                  // once a second: old ones go
