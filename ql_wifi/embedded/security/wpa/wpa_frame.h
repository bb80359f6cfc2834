// Received frames as the handshakes see them: EAPOL found among data, the MIC of TKIP checked, and a peer sent away.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct RX_BLK;

// TRUE for an EAPOL frame. An EAPOL-Start also stops the timer that would begin the peer's log-in. header_802_3: the
// data starts with an Ethernet header, not with the body of an 802.11 frame.
int VSMPCheckWPAframe(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *data, u32 len, u8 wdev_idx, u8 header_802_3);

int vsmp_chk_tkip_mic(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, RX_BLK *); // FALSE: wrong, and the packet is gone
// Sends a deauthentication, and deletes the peer's entry.
void MlmeDeAuthAction(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u16 reason, u8 data_frame_first);
