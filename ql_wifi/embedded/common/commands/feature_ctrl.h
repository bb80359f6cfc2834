// Switches features that run in the firmware: random early drop (RED) and CP support.
#pragma once

#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

// Both functions are called when the card starts. red_is_enabled() switches RED on in the firmware if red_en is set,
// and otherwise sends nothing. cp_support_is_enabled() sends the mode in cp_support.
void red_is_enabled(VSMP_ADAPTER *);
void cp_support_is_enabled(VSMP_ADAPTER *);
