// The traffic indication map (TIM) shows sleeping stations that the access point has packets for them. The TIM is an
// element of beacons and of separate TIM frames.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;
struct MBSS_ENTRY;
struct TIM_BUF;
struct WDEV;

// Sets or clears the bit of a station in the bitmap of its BSS. An AID outside the bitmap is ignored.
void set_tim_bit(MBSS_ENTRY *, u16 aid, bool on);
// Writes the TIM element and returns its length. Returns 0 if the element does not fit.
u32 BcnTimUpdate(VSMP_ADAPTER *, const WDEV *, std::span<u8> room);

bool wdev_tim_buf_init(VSMP_ADAPTER *, TIM_BUF *); // returns false if there is no memory
// Passes a new TIM frame to the firmware if bTimSntReq is set for the BSS.
void APMakeBssTimFrame(VSMP_ADAPTER *, u32 apidx);
void APMakeAllTimFrame(VSMP_ADAPTER *);
