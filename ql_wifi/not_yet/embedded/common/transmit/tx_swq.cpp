/*
 * Software queue setup does nothing, and its exit answers TRUE.
 */
#include "ql_wifi/embedded/common/transmit/tx_swq.h"

void vsmp_tx_swq_init(VSMP_ADAPTER *) {}
int vsmp_tx_swq_exit(VSMP_ADAPTER *, u8) { return TRUE; }
