// The fast transmit path: an interface's frames and all management frames queue for one tasklet, which writes them
// into the rings and tells the chip once for each burst.
#pragma once

#include "ql_wifi/records/adapter.h"

#include <array>

// Both take the packet, whatever becomes of it.
int FullOffloadFrameTx(VSMP_ADAPTER *, NDIS_PACKET *, u8 que_idx, u8 user_priority);
int VsmpPCIMgmtKickOut(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *, u8 *data); // its descriptor in front

void FastPathDequeBh(uptr pAd); // the tasklet
inline u32 fast_path_length(const VSMP_ADAPTER *pAd) { return FP_TX_ELEMENT_NUM - pAd->FPTxElementFreeNum; }
inline u32 fast_path_held(const VSMP_ADAPTER *pAd, u8 ring) // frames that wait for this ring, and that the stack heeds
{
    return pAd->FastPathHeld[ring].Number + pAd->FastPathUrgent[ring].Number;
}
// Held frames of a ring above which nobody brings more: else they would soon take all places, the other band's, too.
// Stations have places of their own for what they send each other: a download fills those of the stack for as long as
// it lasts.
constexpr u32 MOST_HELD_OF_STATIONS = 128, MOST_HELD = 256;
// Whoever sends another one more than leaves fills half of these places, and others find theirs.
bool fast_path_takes_of_station(VSMP_ADAPTER *, u8 ring, const NDIS_PACKET *);
// The chip keeps what is for somebody far away until it has left. Others would wait for him: he gets twice as many
// tokens as are left for them, for a call as many again, and for a new key any.
bool has_his_share(VSMP_ADAPTER *, u8 ring, NDIS_PACKET *);
inline std::array<PacketList *, 7> fast_path_data(VSMP_ADAPTER *pAd)
{
    return {&pAd->FastPathTxQue,         &pAd->FastPathHeld[0],   &pAd->FastPathHeld[1],  &pAd->FastPathOfStations[0],
            &pAd->FastPathOfStations[1], &pAd->FastPathUrgent[0], &pAd->FastPathUrgent[1]};
}
bool fast_path_holds(VSMP_ADAPTER *, u8 wcid);  // data for this station
void fast_path_forget(VSMP_ADAPTER *, u8 wcid); // a station's data: whoever gets its place must not get that, too
// A record's key goes while the DMA engine stands still: data that it has yet to take leaves without its payload.
void fast_path_strip(VSMP_ADAPTER *, u8 wcid);
void fast_path_forget_kind(VSMP_ADAPTER *, u8 kind); // management frames of one PKT_KIND_*

// One frame or fragment into its interface's ring, bottom halves off; the caller writes the ring's CPU index.
constexpr int CT_TX_REFUSED = 16; // the packet is still the caller's; all else was taken: 0
int CutThroughPktTx(VSMP_ADAPTER *, TX_BLK *);

// Over a client link a frame leaves under the link's own address, or the one that a client of the repeater has there.
// The packet to send; null when it is gone.
NDIS_PACKET *take_own_address(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, NDIS_PACKET *);
