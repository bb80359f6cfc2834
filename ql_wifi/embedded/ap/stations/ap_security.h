// The access point's share of security: group keys and what renews them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct SEC_KEY_REQUEST;
struct WDEV;

int APSecInit(VSMP_ADAPTER *, WDEV *); // ciphers, key numbers and security element, from the BSS's settings. TRUE
void APStartRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APStopRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APReleaseRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APKeyTableInit(VSMP_ADAPTER *, WDEV *); // makes the BSS's group keys, and installs them in the chip
void install_wep_group_key(VSMP_ADAPTER *, WDEV *);
// Handles the chip's answer to a group key. If the chip refused the key, a BSS sends it again, and a client link ends.
void handle_group_key_result(VSMP_ADAPTER *, const SEC_KEY_REQUEST &, bool taken);
// Opens or closes the port for group frames of the station's BSS. It is open while a station of the BSS has logged in,
// and in a network with encryption only once the chip has a group key. "secured": this station has logged in.
void CheckBMCPortSecured(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 secured);

// Passes a frame of a BSS's 802.1X daemon on to one of its stations. "frame" begins with the Ethernet header. An EAP
// success also starts the station's handshake.
void WpaSend(VSMP_ADAPTER *, WDEV *, const u8 *frame, u32 len);
