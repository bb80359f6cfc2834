// Protected management frames: which are, with what keys, and whether a peer that seems to leave is still there.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;
struct RX_BLK;
struct VSMP_ADAPTER;

// --- frames ----------------------------------------------------------------------------------------------------------
// Protects what has to be. The length counts the descriptor in front of the header; prot becomes a PROT_* value.
int PMF_PerformTxFrameAction(VSMP_ADAPTER *, u8 *header, u32 len, u8 descriptor_len, u8 *prot);
int PMF_PerformRxFrameAction(VSMP_ADAPTER *, RX_BLK *);            // FALSE: drop the frame
bool is_pmf_active(const VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // both sides have the keys, and insist on them

// --- keys ------------------------------------------------------------------------------------------------------------
void PMF_DeriveIGTK(VSMP_ADAPTER *, u8 *igtk);                        // 16 bytes
void PMF_InsertIGTKKDE(VSMP_ADAPTER *, u32 apidx, u8 *out, u32 *len); // behind the first *len bytes: 30 more
// "kde" is what follows the header of 6 bytes. FALSE: it is no such key.
int PMF_ExtractIGTKKDE(const u8 *kde, u32 len, u8 *igtk, u8 *igtk_len, u8 *ipn, u8 *key_id);

// --- SA queries ------------------------------------------------------------------------------------------------------
void PMF_PeerAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);     // a received one, or its answer
void PMF_MlmeSAQueryReq(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // is the peer still there, with its keys?
