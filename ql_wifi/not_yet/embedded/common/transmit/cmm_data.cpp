/*
 * The dequeue call sends nothing and leaves the queues alone.
 */
#include "ql_wifi/embedded/common/transmit/cmm_data.h"

void VSMPDeQueuePacket(VSMP_ADAPTER *, u8, u8, u8, u32) {}
