// EAP frames of protected setup. A BSS asks, a client link answers: the record tells which it is.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;

enum : u8 {
    WSC_OPCODE_START = 1,
    WSC_OPCODE_ACK = 2,
    WSC_OPCODE_NACK = 3,
    WSC_OPCODE_MSG = 4,
    WSC_OPCODE_DONE = 5,
    WSC_OPCODE_FRAG_ACK = 6,
};

// Sends to the peer of the exchange (EntryAddr). With bWscFragment, a message above WscFragSize is sent in pieces.
void WscSendMessage(VSMP_ADAPTER *, WSC_CTRL *, u8 op_code, std::span<const u8> message);
void WscSendEapFragData(VSMP_ADAPTER *, WSC_CTRL *); // the next piece: the peer has acknowledged the last one
void WscSendEapFragAck(VSMP_ADAPTER *, WSC_CTRL *);
// Sends the last frame again, as the peer didn't answer: this message, a piece of it, or the answer to a piece.
void WscResendLastFrame(VSMP_ADAPTER *, WSC_CTRL *, u8 op_code, std::span<const u8> message);

void WscSendEapReqId(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void WscSendEapRspId(VSMP_ADAPTER *, MAC_TABLE_ENTRY *root, WSC_CTRL *);
void WscSendEapFail(VSMP_ADAPTER *, WSC_CTRL *, u8 deauthenticate);
void WscSendNACK(VSMP_ADAPTER *, WSC_CTRL *);

// Peers: stations and links' root access points. Null: there is none.
MAC_TABLE_ENTRY *find_wsc_peer(VSMP_ADAPTER *, const WSC_CTRL &);                          // of the exchange
MAC_TABLE_ENTRY *find_wsc_sender(VSMP_ADAPTER *, const MLME_QUEUE_ELEM *, const u8 *addr); // if it has this address
WSC_CTRL *find_wsc_record_of_peer(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *peer);            // of its BSS or link

// Handles one message in the task of protected setup: checks it, and gives messages from the air and from the daemon
// the same form for the state machine.
void WpsSmProcess(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
u8 WscRxMsgType(std::span<const u8> body);                                         // WSC_MSG_*
int WscCheckNonce(std::span<const u8> message, u8 of_registrar, const WSC_CTRL &); // TRUE: it names ours, or zeros
u16 WscGetConfigErrFromNack(std::span<const u8> message);                          // 0: it names none
