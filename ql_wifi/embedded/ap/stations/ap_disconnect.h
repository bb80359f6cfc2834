// Disassociation of stations: handles their disassociation frames, and disconnects stations from the access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MLME_QUEUE_ELEM;
struct RX_BLK;
struct VSMP_ADAPTER;

constexpr u32 DISASSOC_LEN = 26; // bytes of a disassociation frame: header and reason code

void APMlmeDisassocReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APPeerDisassocReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APMlmeKickOutSta(VSMP_ADAPTER *, const u8 *addr, u8 wcid, u16 reason);
// Disassociates each station of the BSS with a frame of its own.
void MbssKickOutStas(VSMP_ADAPTER *, u32 bss_idx, u16 reason);
// Sends one broadcast disassociation, and keeps the stations' entries.
void APMlmeKickOutAllSta(VSMP_ADAPTER *, u8 bss_idx, u16 reason);
// Handles data from a station that is authenticated, but not associated: deletes its entry, and sends a disassociation.
void APCls3errAction(VSMP_ADAPTER *, RX_BLK *);
