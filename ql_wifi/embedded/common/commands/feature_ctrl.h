// Switches features that run in the firmware: random early drop (RED) and CP support.
#pragma once

#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

// Called when the card opens. Both functions send the configured setting to the firmware.
void red_is_enabled(VSMP_ADAPTER *);
void cp_support_is_enabled(VSMP_ADAPTER *);
