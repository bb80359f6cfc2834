// Switches the channel: restores stored calibration results, sends the switch to the firmware, and sets the power
// limits of beamformed frames.
#pragma once

#include "ql_wifi/records/adapter.h"

void QlAsicSwitchChannel(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);
// Sends the channel's power limits for beamformed frames to the firmware. on = 0 removes the limits. If the firmware
// refuses the limits, it keeps the previous ones.
void send_bf_backoff(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 on);
Status ql5290_switch_channel(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);
