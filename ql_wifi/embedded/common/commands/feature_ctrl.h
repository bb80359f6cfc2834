// Sends two settings to the firmware: random early drop, and CP_SUPPORT, whose meaning only the firmware knows.
#pragma once

#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

// Both functions are called when the card starts. red_is_enabled() switches random early drop on, unless the profile
// has switched it off (red_en). cp_support_is_enabled() sends the value of the profile key CP_SUPPORT, if it is 1 to 3.
void red_is_enabled(VSMP_ADAPTER *);
void cp_support_is_enabled(VSMP_ADAPTER *);
