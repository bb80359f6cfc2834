// The 4-way handshake, which gives a peer its own keys, and the group handshake, which gives it the group keys. We send
// messages 1 and 3 to our stations, which answer with 2 and 4. Toward a root access point it is the other way round.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;
struct SEC_CONFIG;

// One frame to one peer: its Ethernet header, and the rest. "in_clear": not with the pairwise key.
void VSMPToWirelessSta(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *header, u32 header_len, const u8 *data, u32 len,
                       u8 in_clear);

// Build and send a message. The caller has bottom halves off: else the retry timer could change the nonces meanwhile.
void WPABuildPairMsg1(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildPairMsg2(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildPairMsg3(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildPairMsg4(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildGroupMsg1(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildGroupMsg2(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);

// Before a peer joins again: ends a handshake that still runs, since its keys are gone.
void stop_handshake_and_clear_ptk(SEC_CONFIG *);

// The EAPOL packet in a queue element's message, or nothing if the message is too short for one.
std::span<u8> eapol_packet_of(MLME_QUEUE_ELEM *);

// Handle an EAPOL-Key frame of the peer, at byte 32 of the queue element's message. Bottom halves are off here, too.
// True: the peer has logged in, and the caller opens its port.
bool PeerPairMsg1Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerPairMsg2Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerPairMsg3Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerPairMsg4Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerGroupMsg1Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerGroupMsg2Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
