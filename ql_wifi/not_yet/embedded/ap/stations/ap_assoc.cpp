#include "ql_wifi/embedded/ap/stations/ap_assoc.h"

void MbssKickOutStas(VSMP_ADAPTER *, u32, u16) {}
void APAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
void APCls3errAction(VSMP_ADAPTER *, RX_BLK *) {}
