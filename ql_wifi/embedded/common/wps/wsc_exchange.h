// An exchange: what each message does, by the role that the interface takes for it, and how the exchange ends.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;

enum : u8 { SAID_START = 0x01, SAID_IDENTITY = 0x02 }; // WscPeer of a station

void WscEAPAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void WscEAPOLStartAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void WscEAPOLTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscTimeOutProcess(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u32 state, WSC_CTRL *);
// The link leaves its setup association, for another one or for its own network. False: no memory for the command.
bool WscApCliLinkDown(VSMP_ADAPTER *, const WSC_CTRL &);
// Nobody is waited for any more, neither by us nor by the daemon.
void forget_run(WSC_CTRL *);
void end_run(VSMP_ADAPTER *, WSC_CTRL *);            // and says so
void end_run_with_guest(VSMP_ADAPTER *, WSC_CTRL *); // one push is for one guest, though it began a run on each band

void forget_exchange(WSC_CTRL *);                  // its peer, timers and pieces: whoever comes next begins anew
void cut_off_exchange(VSMP_ADAPTER *, WSC_CTRL *); // before its end: the station is told
void end_with_daemon(WSC_CTRL *);                  // ends the exchange with the daemon's registrar
bool may_have_key(const WSC_CTRL &);               // its guest: the last message has left, and its answer is to come
void give_up_pin(WSC_CTRL *);                      // somebody who can't prove to know it may have seen it
