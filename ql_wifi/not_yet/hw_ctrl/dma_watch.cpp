/*
 * Returns at once without waiting for the rings to drain.
 */
#include "ql_wifi/hw_ctrl/dma_watch.h"

void QLPciPollTxRxEmpty(VSMP_ADAPTER *) {}
