// Network devices of the additional BSSs. Every BSS except the main BSS (index 0) is an additional BSS. The devices are
// created when the card is first opened, and exist until the card is removed. A BSS starts and stops with its device.
#pragma once

#include "ql_wifi/records/netdev.h"

s32 VS54xx_MBSS_IdxGet(const VSMP_ADAPTER *, const NetDevice *); // returns the index of the device's BSS, or -1

void MBSS_Init(VSMP_ADAPTER *, const NET_DEV_HOOK *);
void MBSS_Remove(VSMP_ADAPTER *);
// Starts a BSS whose device was opened while the card was already running. When the first device opens the card,
// vsmp_ap_init() starts the main BSS instead.
void open_bss_on_running_card(VSMP_ADAPTER *, u32 idx);
// Starts a BSS again after restart_bss() has stopped it. Unlike open_bss_on_running_card(), keeps the IGMP snooping
// state that a command has set.
void start_bss_on_running_card(VSMP_ADAPTER *, u32 idx);

// These functions return STATUS_INVALID if the device has no BSS.
Status MBSS_Open(NetDevice *);
Status MBSS_Close(NetDevice *);
Status ext_mbss_hw_cr_enable(NetDevice *); // enables an additional BSS in the MAC's registers
Status ext_mbss_hw_cr_disable(NetDevice *);
