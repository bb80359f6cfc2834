// EAPOL-Key frames: how the six messages of the handshakes are built, and what a received one has to keep to.
#pragma once

#include "ql_wifi/records/security.h"

#include <span>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

struct EAPOL_KEY_FRAME { // with room for the longest one
    EapolKey key;
    u8 data[512 - sizeof(EapolKey)];

    u32 length() const { return sizeof key + key.DataLen; }
};
WIRE_SIZE(EAPOL_KEY_FRAME, 512);

enum : u8 { KDE_GTK = 1, KDE_PMKID = 4, KDE_IGTK = 9 };
constexpr u32 KDE_HEADER_LEN = 6;
void WPA_ConstructKdeHdr(u8 data_type, u8 data_len, u8 *out);
// Writes an element behind the first *len bytes. "pmkids" goes into an RSN element only.
void WPAInsertRSNIE(u8 *buffer, u32 *len, const u8 *content, u8 content_len, const u8 *pmkids, u8 pmkids_len);

const char *GetEapolMsgType(u8 msg);

// --- building. "msg" is EAPOL_PAIR_MSG_1 to EAPOL_GROUP_MSG_2 -------------------------------------------------------
// "second" holds the elements and group keys: the interface's record, or toward a root access point the peer's own.
// FALSE: the keys can't be encrypted.
int WPAConstructEapolMsg(const MAC_TABLE_ENTRY *, u8 msg, const SEC_CONFIG *peer, const SEC_CONFIG *second,
                         EAPOL_KEY_FRAME *out);

// --- checking --------------------------------------------------------------------------------------------------------
// The packet begins with its EAPOL header. TRUE: its lengths fit each other, and it is no longer than a message may be.
bool is_complete_eapol_key(std::span<const u8> packet);
bool is_valid_replay_counter(const EapolKey &, u8 msg, const SEC_CONFIG *peer);
bool is_valid_eapol_mic(std::span<u8> packet, const u8 *ptk); // writes into the packet, and restores it

// Checks all of that, and the key data. A root access point's group key is installed, too.
int WpaMessageSanity(VSMP_ADAPTER *, std::span<u8> packet, u8 msg, SEC_CONFIG *peer, MAC_TABLE_ENTRY *);
