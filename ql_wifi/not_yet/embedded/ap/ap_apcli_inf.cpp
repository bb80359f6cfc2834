#include "ql_wifi/embedded/ap/ap_apcli_inf.h"

void ApCliIfDown(VSMP_ADAPTER *) {}
