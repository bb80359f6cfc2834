// The fast transmit path: an interface's frames and all management frames queue for one tasklet, which writes them
// into the rings and tells the chip once for each burst.
#pragma once

#include "ql_wifi/records/adapter.h"

// Both take the packet, whatever becomes of it.
int FullOffloadFrameTx(VSMP_ADAPTER *, NDIS_PACKET *, u8 que_idx, u8 user_priority);
int VsmpPCIMgmtKickOut(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *, u8 *data); // its descriptor in front

void FastPathDequeBh(uptr pAd);                // the tasklet
void kick_tx_rings(VSMP_ADAPTER *, u32 rings); // tells the chip of their new frames. Bit N: ring N
inline u32 fast_path_queue_length(const VSMP_ADAPTER *pAd) { return FP_TX_ELEMENT_NUM - pAd->FPTxElementFreeNum; }
// True when the frame's receiver has so many frames in the chip that others would soon find no token. The frame is then
// dropped, and TCP slows down: the chip keeps the frames of a station far away for long.
bool exceeds_token_share(VSMP_ADAPTER *, NDIS_PACKET *);
bool fast_path_has_packets_for(VSMP_ADAPTER *, u8 wcid); // data for this station
// Frees the data that waits for a station: the next station with its WCID must not get it.
void fast_path_drop_packets_of_wcid(VSMP_ADAPTER *, u8 wcid);
// Frees the management frames of this PKT_KIND_* that wait for a slot in a ring.
void fast_path_drop_mgmt_frames_of_kind(VSMP_ADAPTER *, u8 kind);

// Gives a frame that leaves over a client link its source address: the link's, or that of the repeater client. Returns
// the packet to send, which may be another one. Null: it was freed.
NDIS_PACKET *translate_source_mac_for_link(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, NDIS_PACKET *);
