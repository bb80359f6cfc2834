// A channel switch: stored calibration, the firmware's commands, and the power of beamformed frames.
#pragma once

#include "ql_wifi/records/adapter.h"

void QlAsicSwitchChannel(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);
int send_bf_backoff(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 on); // what beamformed frames take off their power
int ql5290_switch_channel(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);          // not 0: the chip stays where it was
