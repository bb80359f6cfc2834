#include "ql_wifi/embedded/ap/ap.h"

void APStartUpByRf(VSMP_ADAPTER *, u8) {}
void APStopByRf(VSMP_ADAPTER *, u8) {}
