#include "ql_wifi/embedded/ap/stations/ap_assoc.h"

void MbssKickOutStas(VSMP_ADAPTER *, u32, u16) {}
