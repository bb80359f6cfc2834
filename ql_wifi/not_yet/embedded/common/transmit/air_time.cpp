/*
 * Reports a duration of 0 for any rate and size.
 */
#include "ql_wifi/embedded/common/transmit/air_time.h"

u16 VSMPCalcDuration(VSMP_ADAPTER *, u8, u32) { return 0; }
