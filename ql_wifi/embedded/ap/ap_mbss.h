// The additional BSSs as network devices. They are made at the card's first open, and stay until the card is removed.
#pragma once

#include "ql_wifi/records/netdev.h"

void VS54xx_MBSS_Init(VSMP_ADAPTER *);
void VS54xx_MBSS_Remove(VSMP_ADAPTER *);
s32 VS54xx_MBSS_IdxGet(const VSMP_ADAPTER *, const NetDevice *); // of its BSS, -1: none

void MBSS_Init(VSMP_ADAPTER *, const NET_DEV_HOOK *);
void MBSS_Remove(VSMP_ADAPTER *);
void open_bss_on_running_card(VSMP_ADAPTER *, u32 idx); // also for the main BSS, unless it brings the card up
void start_bss_on_running_card(VSMP_ADAPTER *,
                               u32 idx); // the same for a BSS that was up: settings made by commands stay
int MBSS_Open(NetDevice *);              // 0, or -1: no BSS of ours
int MBSS_Close(NetDevice *);             // the same

// A device beside the main one, a BSS's or a client link's: the first one up brings the chip up, the last one takes it
// down. 0, or -1, for example when the firmware did not take the interface. "open" and "close" are codes of
// VSMP_AP_IoctlHandle.
int open_additional_net_device(NetDevice *, u32 open, u32 close, const char *caller);
int close_additional_net_device(NetDevice *, u32 close);
void remove_additional_net_device(VSMP_ADAPTER *, WDEV *);

// What the kernel calls.
int MBSS_VirtualIF_Open(NetDevice *);
int MBSS_VirtualIF_Close(NetDevice *);

// The MAC's share of an additional BSS. 0, or -1: no BSS of ours.
int ext_mbss_hw_cr_enable(NetDevice *);
int ext_mbss_hw_cr_disable(NetDevice *);
