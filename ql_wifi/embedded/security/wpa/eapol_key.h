// Builds and checks EAPOL-Key frames: the four messages of the 4-way handshake, and the two of the group handshake.
#pragma once

#include "ql_wifi/records/security.h"

#include <span>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

struct EAPOL_KEY_FRAME { // an EAPOL-Key frame with space for the longest key data
    EapolKey key;
    u8 data[512 - sizeof(EapolKey)];

    u32 length() const { return sizeof key + key.DataLen; }
};
WIRE_SIZE(EAPOL_KEY_FRAME, 512);

enum : u8 { KDE_GTK = 1, KDE_PMKID = 4, KDE_IGTK = 9 };
constexpr u32 KDE_HEADER_LEN = 6;
void WPA_ConstructKdeHdr(u8 data_type, u8 data_len, u8 *out);
// Appends a WPA or RSN element at buffer + *len. "pmkids" is added to an RSN element only.
void WPAInsertRSNIE(u8 *buffer, u32 *len, const u8 *content, u8 content_len, const u8 *pmkids, u8 pmkids_len);

const char *GetEapolMsgType(u8 msg);

// --- building messages: "msg" is EAPOL_PAIR_MSG_1 to EAPOL_GROUP_MSG_2 ----------------------------------------------
// Builds a message to "peer". "second" contains our security element and the group keys. For a station, pass the
// SEC_CONFIG of its BSS. For a root access point, pass "peer" again. False: the key data could not be encrypted.
bool WPAConstructEapolMsg(const MAC_TABLE_ENTRY *, u8 msg, const SEC_CONFIG *peer, const SEC_CONFIG *second,
                          EAPOL_KEY_FRAME *out);

// --- checking messages -----------------------------------------------------------------------------------------------
// True: the lengths in the packet are consistent, and the key data is not too long. The packet begins with its EAPOL
// header.
bool is_complete_eapol_key(std::span<const u8> packet);
bool is_valid_replay_counter(const EapolKey &, u8 msg, const SEC_CONFIG *peer);
// Checks the MIC. For the calculation, the MIC in the packet is set to 0, and then restored.
bool is_valid_eapol_mic(std::span<u8> packet, const u8 *ptk);

// Checks lengths, replay counter and key data of a message, and the MIC of every message except message 1 of the 4-way
// handshake. Also installs the group keys that a root access point sends to a client link. False: the message is
// invalid, or the keys could not be queued for the chip.
bool WpaMessageSanity(VSMP_ADAPTER *, std::span<u8> packet, u8 msg, SEC_CONFIG *peer, MAC_TABLE_ENTRY *);
