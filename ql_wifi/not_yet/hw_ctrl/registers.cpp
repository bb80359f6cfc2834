/*
 * Returns 0 for any address without touching the hardware.
 */
#include "ql_wifi/hw_ctrl/registers.h"

u32 chip_read(VSMP_ADAPTER *, u32) { return 0; }
