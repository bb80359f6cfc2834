#include "ql_wifi/embedded/ap/ap_dfs.h"

void Dot11HCntDownTimeoutAction(VSMP_ADAPTER *) {}

u8 DfsSwitchCheck(VSMP_ADAPTER *, u8) { return 0; }
