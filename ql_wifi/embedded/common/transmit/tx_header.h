// Completes data frames from the software queues: selects their key, and builds their 802.11 header.
#pragma once

#include "ql_wifi/records/adapter.h"

// Takes the next packet from TxPacketList, and fills the TX_BLK for this packet (cur_pkt). False: the packet can't be
// sent, and was freed.
bool VSMP_FillTxBlkInfo(VSMP_ADAPTER *, TX_BLK *);

void select_tx_key(TX_BLK *);
// Builds the 802.11 header, padding and LLC/SNAP in first_buf, behind the room for the descriptor. pSrcBufData then
// points to the payload in the packet.
void build_tx_header(VSMP_ADAPTER *, TX_BLK *);

// count_tx_frame_or_drop() counts a frame for its BSS, as sent or as dropped. The packet may already be freed, so
// `dest` must be a copy of the destination address.
void count_tx_frame_or_drop(VSMP_ADAPTER *, const TX_BLK *, const u8 *dest);
void count_tx_drop(const TX_BLK *);

// Sends the packet in the TX_BLK as fragments (tx_frag.cpp). The packet no longer belongs to the caller.
void APFragmentFrameTx(VSMP_ADAPTER *, TX_BLK *);
