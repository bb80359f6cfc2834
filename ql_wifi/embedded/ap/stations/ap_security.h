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
void install_wep_key(VSMP_ADAPTER *, WDEV *);
// The chip has taken or refused a group key. After a refusal a BSS installs it again a second later, and a client link
// ends.
void group_key_answered(VSMP_ADAPTER *, const SEC_KEY_REQUEST &, bool taken);
// Decides whether a BSS's group frames are sent: while at least one of its stations is secured, and, if they are to be
// encrypted, only once the chip has a group key. "secured": whether the given station is.
void CheckBMCPortSecured(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 secured);

// Passes a frame of a BSS's 802.1X daemon on to one of its stations. "frame" begins with the Ethernet header. An EAP
// success also starts the station's handshake.
void WpaSend(VSMP_ADAPTER *, WDEV *, const u8 *frame, u32 len);
