#include "ql_wifi/embedded/ap/ap_security.h"

void APStartRekeyTimer(VSMP_ADAPTER *, WDEV *) {}
