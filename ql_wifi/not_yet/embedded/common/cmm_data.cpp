/*
 * The dequeue call returns without touching a queue or packet.
 */
#include "ql_wifi/embedded/common/cmm_data.h"

void VSMPDeQueuePacket(VSMP_ADAPTER *, u8, u8, u8, u32) {}
