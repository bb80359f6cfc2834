#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"

int DOT1X_InternalCmdAction(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, u8) { return 1; }
