#include "ql_wifi/embedded/ap/channel/ap_coexist.h"

void APOverlappingBSSScan(VSMP_ADAPTER *) {}
