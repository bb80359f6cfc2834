// The traffic indication map: which stations have packets to fetch. It stands in beacons, and in frames of its own.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;
struct MBSS_ENTRY;
struct TIM_BUF;
struct WDEV;

// Sets or clears the bit of a station in the bitmap of its BSS. An AID outside the bitmap is ignored.
void set_tim_bit(MBSS_ENTRY *, u16 aid, bool on);
u32 BcnTimUpdate(VSMP_ADAPTER *, const WDEV *, std::span<u8> room); // the element's length; 0: no room

int wdev_tim_buf_init(VSMP_ADAPTER *, TIM_BUF *); // FALSE: no memory
int APMakeBssTimFrame(VSMP_ADAPTER *, u32 apidx); // 0
void APMakeAllTimFrame(VSMP_ADAPTER *);
