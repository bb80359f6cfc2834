/*
 * Both checks return TRUE without inspecting the packet.
 */
#include "ql_wifi/embedded/tx_rx/sta_data.h"

int sta_rx_pkt_allow(VSMP_ADAPTER *, RX_BLK *) { return TRUE; }
int sta_rx_fwd_hnd(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *) { return TRUE; }
