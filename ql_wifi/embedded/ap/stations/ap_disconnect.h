// Stations leave: by a frame of their own, or because the access point disconnects them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MLME_QUEUE_ELEM;
struct RX_BLK;
struct VSMP_ADAPTER;

constexpr u32 DISASSOC_LEN = 26; // bytes: the header and the reason

void APMlmeDisassocReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APPeerDisassocReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APMlmeKickOutSta(VSMP_ADAPTER *, const u8 *addr, u8 wcid, u16 reason);
void MbssKickOutStas(VSMP_ADAPTER *, u32 bss_idx, u16 reason);    // every station of the network, one by one
void APMlmeKickOutAllSta(VSMP_ADAPTER *, u8 bss_idx, u16 reason); // tells all with one frame, and keeps their entries
// Turns away a station that sends data without being associated: deletes its entry, and sends it a disassociation.
void APCls3errAction(VSMP_ADAPTER *, RX_BLK *);
