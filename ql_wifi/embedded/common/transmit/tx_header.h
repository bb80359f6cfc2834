// Data frames of the software queues that the driver finishes itself: their key, and their 802.11 header.
#pragma once

#include "ql_wifi/records/adapter.h"

// Fills the block from its packet, which becomes cur_pkt. 0: the packet can't be sent, and was freed.
int VSMP_FillTxBlkInfo(VSMP_ADAPTER *, TX_BLK *);

void select_tx_key(TX_BLK *);
// Builds header, QoS control, padding and LLC/SNAP in first_buf, behind the room for the descriptor. pSrcBufData then
// points to the payload that follows them.
void build_tx_header(VSMP_ADAPTER *, TX_BLK *);

// Count for the BSS: a frame that the card took, and one that was dropped. The packet may be gone; "dest" is a copy.
void count_tx_frame_or_drop(VSMP_ADAPTER *, const TX_BLK *, const u8 *dest);
void count_tx_drop(const TX_BLK *);

int APFragmentFrameTx(VSMP_ADAPTER *, TX_BLK *); // tx_frag.cpp; 0. Takes the block's packet
