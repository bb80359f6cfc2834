/*
 * Recovery and system reset requests return without acting.
 */
#include "ql_wifi/hw_ctrl/ser.h"

void VSMP_MAC_RECOVERY(VSMP_ADAPTER *, u32) {}

void ser_sys_reset(const char *) {}
