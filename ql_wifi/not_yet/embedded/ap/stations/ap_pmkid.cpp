#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"

void VSMPMaintainPMKIDCache(VSMP_ADAPTER *) {}
