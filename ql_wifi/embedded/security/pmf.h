// Protected management frames.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;
struct RX_BLK;
struct VSMP_ADAPTER;

// Protects what has to be. The length counts the descriptor in front of the header; prot becomes a PROT_* value.
int PMF_PerformTxFrameAction(VSMP_ADAPTER *, u8 *header, u32 len, u8 descriptor_len, u8 *prot);
int PMF_PerformRxFrameAction(VSMP_ADAPTER *, RX_BLK *); // FALSE: drop the frame

struct MAC_TABLE_ENTRY;
bool is_protected(const VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // frames in clear change nothing for this station
void PMF_PeerAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);     // a received SA query
void PMF_MlmeSAQueryReq(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // is the peer still there, with its keys?
