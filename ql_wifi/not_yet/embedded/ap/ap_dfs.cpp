#include "ql_wifi/embedded/ap/ap_dfs.h"

void Dot11HCntDownTimeoutAction(VSMP_ADAPTER *) {}
