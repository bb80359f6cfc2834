// Features that the firmware runs and the driver switches.
#pragma once

#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

// At an open, as configured.
void red_is_enabled(VSMP_ADAPTER *);
void cp_support_is_enabled(VSMP_ADAPTER *);
