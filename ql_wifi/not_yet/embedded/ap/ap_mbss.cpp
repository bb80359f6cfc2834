#include "ql_wifi/embedded/ap/ap_mbss.h"

void VS54xx_MBSS_Init(VSMP_ADAPTER *) {}
void VS54xx_MBSS_Remove(VSMP_ADAPTER *) {}
