/*
 * Returns FALSE without reading a receive ring.
 */
#include "ql_wifi/embedded/tx_rx/wdev_rx.h"

int vsmp_rx_done_handle(VSMP_ADAPTER *) { return FALSE; }
