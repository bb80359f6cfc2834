// Security of a BSS: its ciphers, its group keys and their renewal, and the frames of the 802.1X daemon to its
// stations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct SEC_KEY_REQUEST;
struct WDEV;

// Sets ciphers, key indexes and the RSN element from the BSS's settings.
void APSecInit(VSMP_ADAPTER *, WDEV *);
void APStartRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APStopRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APReleaseRekeyTimer(VSMP_ADAPTER *, WDEV *);
void APKeyTableInit(VSMP_ADAPTER *, WDEV *); // creates the BSS's group keys, and installs them in the chip
void install_wep_group_key(VSMP_ADAPTER *, WDEV *);
// Handles the result of a request to install a group key. taken: false if the chip has refused the key twice. A client
// link is then disconnected. A BSS gets no new group key until the next renewal, or until the BSS starts again.
void handle_group_key_result(VSMP_ADAPTER *, const SEC_KEY_REQUEST &, bool taken);
// Opens or closes the port for group frames of the station's BSS. The port is open while a station of the BSS is
// authorized. With encryption, the chip must also have a group key. secured: TRUE if this station is authorized.
void CheckBMCPortSecured(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 secured);

// Handles a frame that a BSS's 802.1X daemon sends to one of the BSS's stations. "frame" begins with the Ethernet
// header. EAP packets are forwarded to the station. With WPA, an EAP success also starts the station's handshake. A
// frame that is not EAPOL disconnects the station.
void WpaSend(VSMP_ADAPTER *, WDEV *, const u8 *frame, u32 len);
