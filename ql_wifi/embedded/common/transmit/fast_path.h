// The fast transmit path. Data frames and all management frames are queued for one tasklet. The tasklet writes them
// into the TX rings, and notifies the chip once for a whole burst.
#pragma once

#include "ql_wifi/records/adapter.h"

// FullOffloadFrameTx() queues a data frame for the tasklet, and VsmpPCIMgmtKickOut() a management frame. The packet no
// longer belongs to the caller, even if it was dropped.
void FullOffloadFrameTx(VSMP_ADAPTER *, NDIS_PACKET *, u8 que_idx, u8 user_priority);
void VsmpPCIMgmtKickOut(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *, u8 *data); // the packet begins with its descriptor

void FastPathDequeBh(uptr pAd); // handler of the tasklet
// Notifies the chip of new frames in the rings. Bit N of `rings` stands for ring N.
void kick_tx_rings(VSMP_ADAPTER *, u32 rings);
inline u32 fast_path_queue_length(const VSMP_ADAPTER *pAd) { return FP_TX_ELEMENT_NUM - pAd->FPTxElementFreeNum; }
// True: the frame has to be dropped, because its receiver already has too many frames in the chip. The chip keeps
// frames for a distant station for a long time, so this station would use up the tokens of all others. TCP slows down
// when its frames are dropped.
bool exceeds_token_share(VSMP_ADAPTER *, NDIS_PACKET *);
bool fast_path_has_packets_for(VSMP_ADAPTER *, u8 wcid); // True: data frames for this station are queued
// Frees the data frames that are queued for a station, because the next station with this WCID must not get them.
void fast_path_drop_packets_of_wcid(VSMP_ADAPTER *, u8 wcid);
// Frees the queued management frames of a PKT_KIND_*.
void fast_path_drop_mgmt_frames_of_kind(VSMP_ADAPTER *, u8 kind);

// Writes the source address of a frame that is sent over a client link: the address of the link, or of the repeater
// client, whose idle time (Activity) starts again. Returns the packet to send, which may be a new one. Null: the packet
// was freed.
NDIS_PACKET *translate_source_and_mark_active(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, NDIS_PACKET *);
