// Starts and ends block-ack sessions. Each peer can have one session for each TID and direction. Handles the ADDBA and
// DELBA frames. ba_reorder.h restores the order of the frames that are received in a session.
#pragma once

#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;
struct TR_ENTRY;

void BATableInit(VSMP_ADAPTER *);       // clears all sessions
void ORIBATimerTimeout(VSMP_ADAPTER *); // called once a second; only checks the session table for errors

// --- sessions for frames that we send -------------------------------------------------------------------------------
void VSMP_BASetup(VSMP_ADAPTER *, TR_ENTRY *, u8 user_priority); // requests a session if settings and station allow it
// Sends an ADDBA request after delay_ms, or after three seconds if the peer has declined a session before. Repeats the
// request every two seconds until the peer responds. After seven requests without a response, the session is deleted.
// forced: a session starts even if automatic sessions are off, and always after delay_ms.
void BAOriSessionSetUp(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 tid, u16 timeout, u32 delay_ms, u8 forced);
// Sends a BlockAckReq for each active session in which we send frames. This moves the peer's receive window to our next
// sequence number.
void SendRefreshBAR(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

// --- end of sessions, callable from threads and bottom halves -------------------------------------------------------
// Ends a session for frames that we send. passive: the peer has ended or declined the session, so it gets no DELBA.
// force_send: the peer gets a DELBA even if there is no session.
void BAOriSessionTearDown(VSMP_ADAPTER *, u8 wcid, u8 tid, u8 passive, u8 force_send);
// Ends a session for received frames, and delivers the frames that still wait in it. passive: the peer has ended the
// session, so it gets no DELBA.
void BARecSessionTearDown(VSMP_ADAPTER *, u8 wcid, u8 tid, u8 passive);
void BASessionTearDownALL(VSMP_ADAPTER *, u8 wcid); // ends all sessions of a peer that leaves or joins again

// --- handlers of the management task --------------------------------------------------------------------------------
void PeerAddBAReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void PeerAddBARspAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void PeerDelBAAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void MlmeADDBAAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // sends the ADDBA request of an ADDBA_REQ_MSG
void MlmeDELBAAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // sends the DELBA frame of a DELBA_REQ_MSG
