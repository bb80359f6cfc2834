#include "ql_wifi/test_mode/ate_rx.h"

#include "ql_wifi/records/adapter.h"

int QL_ATEStartRx(VSMP_ADAPTER *, u8) { return 0; }
int QL_ATEStopRx(VSMP_ADAPTER *, u8) { return 0; }
int QL_ATERxDoneHandle(VSMP_ADAPTER *, RX_BLK *) { return 0; }
int QL_ATESampleRssi(VSMP_ADAPTER *, const RX_BLK *) { return 0; }
u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *, u32, const void *) { return 0; }
