#include "ql_wifi/embedded/ap/stations/ap_auth.h"

void APAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
void APCls2errAction(VSMP_ADAPTER *, RX_BLK *) {}
