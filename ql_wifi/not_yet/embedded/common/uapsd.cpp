/*
 * U-APSD setup leaves the adapter unchanged.
 */
#include "ql_wifi/embedded/common/uapsd.h"

void UAPSD_Init(VSMP_ADAPTER *) {}
