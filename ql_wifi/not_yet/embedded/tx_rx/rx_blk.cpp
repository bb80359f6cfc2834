/*
 * Returns 0 and neither parses nor frees the packet.
 */
#include "ql_wifi/embedded/tx_rx/rx_blk.h"

u16 QLFillRxBlkAndPacketProcess(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *) { return 0; }
