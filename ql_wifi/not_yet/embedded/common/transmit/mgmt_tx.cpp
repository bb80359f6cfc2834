/*
 * Returns 0 without queuing or copying the management frame.
 */
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"

int MiniportMMRequest(VSMP_ADAPTER *, u8, const u8 *, u32) { return 0; }
