// Tunes a band's radio for its BSSs, with the greatest channel width that the region, radar and the configuration
// allow.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Sets the channel widths of the band's interfaces as its channel allows, and tunes the radio. Does nothing if the
// band has no channel. rf: RF_CAP_*
void ap_phy_rrm_init_byRf(VSMP_ADAPTER *, u8 rf);
void update_5g_bandwidths(VSMP_ADAPTER *); // sets the channel widths of the 5 GHz interfaces without tuning the radio
// Selects the secondary channel of each interface that uses 40 MHz. If no secondary channel is possible, the interface
// uses 20 MHz.
void ap_rf_channel_check(VSMP_ADAPTER *, u8 rf);
void enable_interrupts(VSMP_ADAPTER *);
