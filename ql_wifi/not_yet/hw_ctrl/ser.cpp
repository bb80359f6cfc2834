#include "ql_wifi/hw_ctrl/ser.h"

void VSMP_MAC_RECOVERY(VSMP_ADAPTER *, u32) {}
