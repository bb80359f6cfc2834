#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"

int CntlEnqueueForRecv(VSMP_ADAPTER *, u8, u32, const u8 *) { return TRUE; }
void ba_timeout_monitor(VSMP_ADAPTER *) {}
