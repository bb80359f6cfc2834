// Sends and receives the EAP frames of WPS. A BSS sends EAP requests and EAP-Failure, and a client link sends EAP
// responses. EntryIfIdx in the WSC_CTRL record shows whether the interface is a BSS or a client link.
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

// Sends a message to the peer of the WPS exchange (EntryAddr). With bWscFragment, a message of more than WscFragSize
// bytes is sent in fragments.
void WscSendMessage(VSMP_ADAPTER *, WSC_CTRL *, u8 op_code, std::span<const u8> message);
// Sends the next fragment of a message, after the peer has acknowledged the previous fragment.
void WscSendEapFragData(VSMP_ADAPTER *, WSC_CTRL *);
void WscSendEapFragAck(VSMP_ADAPTER *, WSC_CTRL *);
// Sends the last frame again, because the peer has not responded. The frame contains the whole message, a fragment of
// the message, or the acknowledgement of a received fragment.
void WscResendLastFrame(VSMP_ADAPTER *, WSC_CTRL *, u8 op_code, std::span<const u8> message);

void WscSendEapReqId(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void WscSendEapRspId(VSMP_ADAPTER *, MAC_TABLE_ENTRY *root, WSC_CTRL *);
void WscSendEapFail(VSMP_ADAPTER *, WSC_CTRL *, u8 deauthenticate);
void WscSendNACK(VSMP_ADAPTER *, WSC_CTRL *);

// Peers are stations, and the root access points of client links. These functions return null if there is no such peer
// or record:
// - find_wsc_peer: the peer of the WPS exchange
// - find_wsc_sender: the sender of a received message, if its MAC address is "addr"
// - find_wsc_record_of_peer: the WPS record of the BSS or client link to which the peer belongs
MAC_TABLE_ENTRY *find_wsc_peer(VSMP_ADAPTER *, const WSC_CTRL &);
MAC_TABLE_ENTRY *find_wsc_sender(VSMP_ADAPTER *, const MLME_QUEUE_ELEM *, const u8 *addr);
WSC_CTRL *find_wsc_record_of_peer(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *peer);

// Handles one message in the WPS task: a frame from a peer, or a message from the daemon. Checks the message, and
// passes it to the WPS state machine.
void WpsSmProcess(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
u8 WscRxMsgType(std::span<const u8> body); // returns WSC_MSG_*
// True: the message contains our own nonce, or zeros in its place. of_registrar: TRUE checks the registrar's nonce in
// the message, FALSE the enrollee's.
bool WscCheckNonce(std::span<const u8> message, u8 of_registrar, const WSC_CTRL &);
u16 WscGetConfigErrFromNack(std::span<const u8> message); // returns 0 if the message contains no error
