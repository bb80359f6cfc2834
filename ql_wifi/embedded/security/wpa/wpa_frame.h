// Recognizes received EAPOL frames, checks the TKIP MIC of defragmented frames, and deauthenticates peers.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct RX_BLK;

// True: the frame is an EAPOL frame of a known type. An EAPOL-Start also stops the timer that would start the station's
// 802.1X authentication, or its handshake with a cached PMK. header_802_3: TRUE if the data begins with an Ethernet
// header, FALSE if it is the body of an 802.11 frame.
bool VSMPCheckWPAframe(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *data, u32 len, u8 wdev_idx, u8 header_802_3);

// False: the MIC is wrong, and the packet was freed.
bool vsmp_chk_tkip_mic(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, RX_BLK *);
// Sends a deauthentication, and deletes the peer's entry.
void MlmeDeAuthAction(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u16 reason, u8 data_frame_first);
