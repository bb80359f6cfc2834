/*
 * Returns 1 for a nonzero band or a centre channel above 13, else 0: band 0 with channel 36 gives
 * 1.
 */
#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

u8 TxPowerGetChBand(u8 band, u8 central_channel) { return band || central_channel > 13; }
