// The access point's share of security: group keys and what renews them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct SEC_KEY_REQUEST;
struct WDEV;

int APSecInit(VSMP_ADAPTER *, WDEV *); // what a BSS starts with, and its elements. TRUE
void APStartRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APStopRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APReleaseRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APKeyTableInit(VSMP_ADAPTER *, WDEV *); // the BSS's group keys into the chip
void install_wep_key(VSMP_ADAPTER *, WDEV *);
// What the chip said to a group key. A BSS tries it again, a client link ends.
void group_key_answered(VSMP_ADAPTER *, const SEC_KEY_REQUEST &, bool taken);
// A BSS's group frames may leave while one of its stations is secured, and never in clear where they are to be
// protected. "secured": this one is.
void CheckBMCPortSecured(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 secured);

// A frame of a BSS's 802.1X daemon for one of its stations, from its Ethernet header on. Success begins the station's
// handshake.
void WpaSend(VSMP_ADAPTER *, WDEV *, const u8 *frame, u32 len);
