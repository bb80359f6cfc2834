// The 4-way handshake, which gives a peer its pairwise keys, and the group handshake, which gives a peer group keys.
// For stations, the driver is the authenticator: it sends messages 1 and 3, and receives 2 and 4. For a root access
// point, the driver is the supplicant: it receives 1 and 3, and sends 2 and 4.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct MLME_QUEUE_ELEM;
struct SEC_CONFIG;

// Sends a frame to a peer. The frame consists of "header", which begins with the Ethernet header, and "data". in_clear:
// the frame is sent unencrypted.
void VSMPToWirelessSta(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *header, u32 header_len, const u8 *data, u32 len,
                       u8 in_clear);

// WPABuild...() build and send one message each. The caller has disabled bottom halves: otherwise the retry timer could
// change the nonces meanwhile.
void WPABuildPairMsg1(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildPairMsg2(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildPairMsg3(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildPairMsg4(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildGroupMsg1(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);
void WPABuildGroupMsg2(VSMP_ADAPTER *, SEC_CONFIG *, MAC_TABLE_ENTRY *);

// Ends a running handshake and clears the pairwise keys of a peer that associates again.
void stop_handshake_and_clear_ptk(SEC_CONFIG *);

// Returns the EAPOL packet in the message of a queue element. The result is empty if the message is too short.
std::span<u8> eapol_packet_of(MLME_QUEUE_ELEM *);

// Peer...Action() handle one received message each. Its EAPOL packet is at EAPOL_AT in the queue element's message. The
// caller has disabled bottom halves. True: the message completes the 4-way handshake, and the caller opens the peer's
// port.
bool PeerPairMsg1Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerPairMsg2Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerPairMsg3Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerPairMsg4Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerGroupMsg1Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
bool PeerGroupMsg2Action(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);
