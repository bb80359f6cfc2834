// Protected management frames (PMF, 802.11w): prepares frames for protection, checks received frames, and handles the
// IGTK, the key for group-addressed management frames. Also handles SA Queries, which test whether an association still
// exists.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;
struct RX_BLK;
struct VSMP_ADAPTER;

// --- frames ----------------------------------------------------------------------------------------------------------
// Prepares a management frame for protection by the chip, if the frame needs protection. len counts the frame and the
// TX descriptor in front of the frame. *prot becomes a PROT_* value if the frame is to be protected.
void PMF_PerformTxFrameAction(VSMP_ADAPTER *, u8 *header, u32 len, u8 descriptor_len, u8 *prot);
// Checks a received management frame, and cuts off a management MIC element at its end. False: the caller drops the
// frame.
bool PMF_PerformRxFrameAction(VSMP_ADAPTER *, RX_BLK *);
// True: the association uses PMF, and the port is open, so both peers have the keys.
bool is_pmf_active(const VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

// --- keys ------------------------------------------------------------------------------------------------------------
void PMF_DeriveIGTK(VSMP_ADAPTER *, u8 *igtk);                        // writes 16 random bytes
void PMF_InsertIGTKKDE(VSMP_ADAPTER *, u32 apidx, u8 *out, u32 *len); // appends 30 bytes at out + *len
// Reads an IGTK from a key data element. kde: the element's data after its header of 6 bytes. False: the length is
// wrong.
bool PMF_ExtractIGTKKDE(const u8 *kde, u32 len, u8 *igtk, u8 *igtk_len, u8 *ipn, u8 *key_id);

// --- SA queries ------------------------------------------------------------------------------------------------------
void PMF_PeerAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // handles a received SA Query request or response
// Starts an SA Query with a peer that uses PMF, unless a query is already running. The request is repeated every 200
// ms. A peer that does not respond within 1 s is disconnected.
void PMF_MlmeSAQueryReq(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
