// The radio as the BSSs of a band need it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Sets the widths that the band's channel allows, and tunes the radio. 0: the band has no channel.
int ap_phy_rrm_init_byRf(VSMP_ADAPTER *, u8 rf);
void update_5g_bandwidths(VSMP_ADAPTER *);       // sets the widths alone
void ap_rf_channel_check(VSMP_ADAPTER *, u8 rf); // 40 MHz where it has a second half
void enable_interrupts(VSMP_ADAPTER *);
