// Switches the band of an interface to another channel, and tunes the radio.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Switches the channel at once, or after beacons have announced the switch. If the band lacks the channel, its first
// channel is used. If the second receive path can run the CAC for the new channel, the band uses another channel until
// the CAC ends. False: the switch was refused, and the channel stays. Don't call this function in the management task:
// the switch waits for this task to stop client links.
bool vsmp_set_channel(VSMP_ADAPTER *, WDEV *, u8 channel);
// Queues a call of vsmp_set_channel, and can itself be called in any context. Channel 0 restarts the band on the
// channel that the band has when the command runs. Fails if the card is stopping or gone, or if there is no memory.
Status queue_channel_switch(VSMP_ADAPTER *, const WDEV *, u8 channel);
// True: the channel is in the channel list and on the interface's band.
bool is_channel_allowed(VSMP_ADAPTER *, const WDEV *, u8 channel);
// Stores the channel in all interfaces of the channel's band, also in those that are down: when an interface comes up,
// the band switches to the interface's channel.
void store_band_channel_and_cancel_csa(VSMP_ADAPTER *, u8 channel);
// Replaces the channel of a band that is about to start or restart. The start then tunes the radio to the new channel.
// Interfaces with this PhyMode that use 40 MHz also get a new secondary channel, or 20 MHz if the channel has none.
void replace_channel_before_start(VSMP_ADAPTER *, u8 phy_mode, u8 channel);

// Both functions tune the band that supports the channel. While the band's radio is off, AsicSwitchChannel() does
// nothing, and AsicSetChannel() only sets the channel width. Other kernel modules may call AsicSwitchChannel(), which
// is an exported symbol.
extern "C" void AsicSwitchChannel(VSMP_ADAPTER *, u8 central_channel, u8 scan);
void AsicSetChannel(VSMP_ADAPTER *, u8 central_channel, u8 bw, u8 control_channel, u8 scan);
