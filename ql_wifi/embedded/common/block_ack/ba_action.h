// Block-ack agreements: who has one, for which TID and direction, and the frames that make and end them. Their frames
// are put back in order in ba_reorder.
#pragma once

#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;
struct TR_ENTRY;

void BATableInit(VSMP_ADAPTER *);       // no agreements
void ORIBATimerTimeout(VSMP_ADAPTER *); // once a second

// --- what we send ---------------------------------------------------------------------------------------------------
void VSMP_BASetup(VSMP_ADAPTER *, TR_ENTRY *, u8 user_priority); // if the station may have one
// Proposes it after the delay, and again every two seconds until the peer answers or seven proposals are lost.
void BAOriSessionSetUp(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 tid, u16 timeout, u32 delay_ms, u8 forced);
// Moves the peer's receive windows to the number that we send next.
void SendRefreshBAR(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

// --- ends, from every context. passive: the peer ended it; force_send: tells it even without agreement --------------
void BAOriSessionTearDown(VSMP_ADAPTER *, u8 wcid, u8 tid, u8 passive, u8 force_send);
void BARecSessionTearDown(VSMP_ADAPTER *, u8 wcid, u8 tid, u8 passive); // what waits for its turn goes up
void BASessionTearDownALL(VSMP_ADAPTER *, u8 wcid);                     // of a station that goes

// --- actions of the management task ---------------------------------------------------------------------------------
void PeerAddBAReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void PeerAddBARspAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void PeerDelBAAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void MlmeADDBAAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // an ADDBA_REQ_MSG
void MlmeDELBAAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // a DELBA_REQ_MSG
