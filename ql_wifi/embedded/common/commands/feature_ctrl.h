// Switches features that run in the firmware: random early drop (RED) and CP support.
#pragma once

#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

// These functions send the configured settings to the firmware when the card opens. If RED is off, red_is_enabled()
// sends nothing.
void red_is_enabled(VSMP_ADAPTER *);
void cp_support_is_enabled(VSMP_ADAPTER *);
