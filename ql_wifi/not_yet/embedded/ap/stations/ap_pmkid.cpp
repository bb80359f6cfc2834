#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"

void VSMPMaintainPMKIDCache(VSMP_ADAPTER *) {}
s32 VSMPValidatePMKIDCache(VSMP_ADAPTER *, u8, const u8 *, const u8 *) { return -1; }
