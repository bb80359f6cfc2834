// The additional BSSs as network devices. They are made at the card's first open, and stay until it goes.
#pragma once

#include "ql_wifi/records/netdev.h"

void VS54xx_MBSS_Init(VSMP_ADAPTER *);
void VS54xx_MBSS_Remove(VSMP_ADAPTER *);
s32 VS54xx_MBSS_IdxGet(const VSMP_ADAPTER *, const NetDevice *); // of its BSS, -1: none

void MBSS_Init(VSMP_ADAPTER *, const NET_DEV_HOOK *);
void MBSS_Remove(VSMP_ADAPTER *);
void open_on_running_card(VSMP_ADAPTER *, u32 idx); // also for the main BSS, unless it brings the card up
int MBSS_Open(NetDevice *);                         // 0, or -1: no BSS of ours
int MBSS_Close(NetDevice *);                        // the same

// What the kernel calls.
int MBSS_VirtualIF_Open(NetDevice *);
int MBSS_VirtualIF_Close(NetDevice *);

// The MAC's share of an additional BSS. 0, or -1: no BSS of ours.
int ext_mbss_hw_cr_enable(NetDevice *);
int ext_mbss_hw_cr_disable(NetDevice *);
