// Security records: settings, keys and handshake state of an interface or a peer, cached PMKs, and key requests to the
// chip.
#pragma once

#include "ql_wifi/records/task.h"

enum : u32 { // bits of AuthMode
    AKM_OPEN = 0x1,
    AKM_SHARED = 0x2,
    AKM_WEPAUTO = 0x4,
    AKM_WPA = 0x8,
    AKM_WPAPSK = 0x10,
    AKM_WPANONE = 0x20,
    AKM_WPA2 = 0x40,
    AKM_WPA2PSK = 0x80,
    AKM_WPA1WPA2 = AKM_WPA | AKM_WPA2,
    AKM_WPAPSKWPA2PSK = AKM_WPAPSK | AKM_WPA2PSK,
    AKM_WPA2_SHA256 = 0x400,
    AKM_WPA2PSK_SHA256 = 0x800,
    AKM_TDLS = 0x1000,
    AKM_SAE_SHA256 = 0x2000,
    AKM_FT_SAE_SHA256 = 0x4000,
    AKM_SUITEB_SHA256 = 0x8000,
    AKM_SUITEB_SHA384 = 0x10000,
    AKM_FT_8021X_SHA384 = 0x20000,
};

enum : u32 { // bits of PairwiseCipher and GroupCipher
    CIPHER_NONE = 0x001,
    CIPHER_WEP40 = 0x002,
    CIPHER_WEP104 = 0x004,
    CIPHER_WEP128 = 0x008,
    CIPHER_WEP = CIPHER_WEP40 | CIPHER_WEP104 | CIPHER_WEP128,
    CIPHER_TKIP = 0x010,
    CIPHER_CCMP128 = 0x020,
    CIPHER_CCMP256 = 0x040,
    CIPHER_GCMP128 = 0x080,
    CIPHER_GCMP256 = 0x100,
    CIPHER_TKIPCCMP128 = CIPHER_TKIP | CIPHER_CCMP128,
};

enum : u32 {
    REKEY_METHOD_NONE = 0,
    REKEY_METHOD_TIME = 1,
    REKEY_METHOD_PKT = 2
}; // values of RekeyMethod. RekeyInterval is in seconds (TIME) or in 1,000 packets (PKT)
enum : u8 { PORT_SECURED = 1, PORT_NOT_SECURED = 2 };

enum : u32 { // groups of AuthMode bits
    AKM_KIND_8021X = AKM_WPA1WPA2,
    AKM_KIND_PSK = AKM_WPAPSKWPA2PSK,
    AKM_KIND_WPA = AKM_KIND_8021X | AKM_KIND_PSK | AKM_WPANONE | AKM_WPA2_SHA256 | AKM_WPA2PSK_SHA256,
    AKM_KIND_RSN = AKM_WPA2 | AKM_WPA2PSK,
};

struct SEC_WEP_KEY {
    u8 Key[80];
    u8 KeyLen;
};

enum : u8 { // values of WpaState: how far authentication and 4-way handshake of a peer have come
    WPA_STATE_NONE = 0,
    WPA_STATE_HS_TIMEOUT = 3,
    WPA_STATE_REAUTH = 4,
    WPA_STATE_AUTHENTICATING = 5,
    WPA_STATE_EAP_SUCCESS = 6,
    WPA_STATE_PMK_READY = 7,
    WPA_STATE_MSG1_SENT = 8,
    WPA_STATE_PTK_NEGOTIATING = 9,
    WPA_STATE_PTK_DONE = 10,
};
enum : u8 { GROUP_KEY_STATE_NONE = 0, GROUP_KEY_STATE_DONE = 1, GROUP_KEY_STATE_FAILED = 2 };
enum : u8 { // messages of the 4-way and the group handshake. MsgType contains the last message sent to a station
    EAPOL_PAIR_MSG_1 = 1,
    EAPOL_PAIR_MSG_2 = 2,
    EAPOL_PAIR_MSG_3 = 3,
    EAPOL_PAIR_MSG_4 = 4,
    EAPOL_GROUP_MSG_1 = 5,
    EAPOL_GROUP_MSG_2 = 6,
};

// The EAPOL header and the fields of an EAPOL-Key frame in front of the key data.
struct EapolKey {
    u8 Version, Type; // Type is EAPOL_PACKET_KEY
    be16 BodyLen;     // number of bytes after this field
    u8 Descriptor;    // EAPOL_KEY_DESC_*
    be16 KeyInfo;     // KEY_INFO_*
    be16 KeyLen;
    u8 ReplayCounter[8], Nonce[32], Iv[16], Rsc[8], KeyId[8], Mic[16];
    be16 DataLen;
};
WIRE_SIZE(EapolKey, 99);

enum : u8 { EAPOL_KEY_DESC_RSN = 2, EAPOL_KEY_DESC_RSN_LATER = 3, EAPOL_KEY_DESC_WPA = 254 };
enum : u16 { // bits of KeyInfo
    KEY_INFO_VERSION = 0x7,
    KEY_INFO_PAIRWISE = 0x8,
    KEY_INFO_INDEX = 0x30,
    KEY_INFO_INSTALL = 0x40,
    KEY_INFO_ACK = 0x80,
    KEY_INFO_MIC = 0x100,
    KEY_INFO_SECURE = 0x200,
    KEY_INFO_ERROR = 0x400,
    KEY_INFO_REQUEST = 0x800,
    KEY_INFO_ENCRYPTED = 0x1000,
};

struct SEC_HANDSHAKE {
    u8 AAddr[ADDR_LEN], SAddr[ADDR_LEN];
    u8 ANonce[32], SNonce[32], GNonce[32];
    u8 ReplayCounter[8];
    u8 WpaState, GroupKeyState, MsgType;
    u8 TxTsc[6];
    VSMP_TIMER MsgRetryTimer;
    u8 MsgRetryCounter;
    // 1: an EAPOL-Key frame arrived before the client link or repeater client was associated, and was queued again.
    // Further frames that arrive too early are dropped.
    u8 WasRequeued;
};

enum : u8 { PMF_SA_QUERY_IDLE = 0, PMF_SA_QUERY_RESEND = 1, PMF_SA_QUERY_SENT = 2 };

// Protected management frames (PMF). Desired_* are the configured settings, and MFPC, MFPR and PMFSHA256 the settings
// in use. In the record of a root access point, MFPC and MFPR are its capabilities.
struct PMF_CONFIG {
    u8 MFPC, Desired_MFPC;
    u8 MFPR, Desired_MFPR;
    u8 PMFSHA256, Desired_PMFSHA256;
    // PmfInUse is 1 if the association with this peer uses PMF. Sha256InUse is 1 if the association uses an AKM with
    // SHA-256.
    u8 PmfInUse, Sha256InUse;
    u8 IGTK_KeyIdx;
    u8 IGTK[2][16];
    u8 IPN[2][6];
    VSMP_TIMER SAQueryTimer, SAQueryConfirmTimer;
    u8 SAQueryState; // PMF_SA_QUERY_*
    // TransactionID: identifier of the last SA Query request to the peer. FirstTransactionID: identifier of the first
    // request in the same SA Query.
    u16 TransactionID, FirstTransactionID;
};

struct RADIUS_SRV_INFO {
    u32 radius_ip; // network byte order
    u32 radius_port;
    u8 radius_key[64];
    u8 radius_key_len;
};

struct SEC_CONFIG {
    u32 AuthMode; // AKM_*
    SEC_WEP_KEY WepKey[4];
    // On a client link: IV of the last frame that the driver encrypted in software, for each WEP key. On a BSS: random
    // bytes that are never read.
    u8 WepIv[4][3];
    u32 PairwiseCipher; // CIPHER_*
    u8 DefaultKeyId; // 0 to 3: index of the default WEP key. In the record of a peer: index of the peer's pairwise key
    char PSK[65];
    u8 PMK[32];
    u8 PTK[64];          // in this order: KCK, KEK, TK, MIC key of the authenticator, MIC key of the supplicant
    u8 CandidatePTK[64]; // derived from new nonces, and copied to PTK when a valid MIC confirms these nonces
    u8 HasCandidatePTK;
    // InstalledTK: TK of the last key request for the peer. HasInstalledTK: 1 if this request was queued, and the chip
    // has not refused the TK. The driver then does not send the same TK again, since that would reset the packet
    // numbers.
    u8 InstalledTK[32], HasInstalledTK;
    // Serial numbers (1 to 255) of the peer's pairwise keys. KeysSent: last key that was sent to the chip; 0: none.
    // KeyInChip: last key that the chip has accepted.
    u8 KeysSent, KeyInChip;
    // 1: the port opens as soon as the chip has the peer's pairwise key. If the port opened earlier, data would be sent
    // unencrypted.
    u8 PortAwaitsKey;
    u32 GroupCipher;
    u8 GroupKeyId;
    u8 GMK[32];
    u8 GTK[32];
    u32 RekeyMethod, RekeyInterval;
    u32 RekeyCounter;
    u8 IsRekeying;
    VSMP_TIMER GroupRekeyTimer; // used only by a BSS. While the timer runs, it expires every second
    u8 GtkInstalled; // 1: the chip has the current group key. For a root access point: the key is queued for the chip
    u8 GtkInstallDelay; // seconds until GroupRekeyTimer sends the group key to the chip; 0: no key waits
    u8 GroupKeysSent;   // serial number of the last request to install a group key
    u8 HasGroupKey;     // 1: the chip has the current group key of this BSS or, during a renewal, the previous key
    VSMP_TIMER Start4WayTimer, Start2WayTimer;
    SEC_HANDSHAKE Handshake;
    u32 BssIdx;
    PMF_CONFIG PmfCfg;
    u32 own_ip_addr; // network byte order
    u32 reserved;
    u32 session_timeout_interval, quiet_interval;
    u8 EAPifname[16], EAPifname_len;
    u8 PreAuthifname[16], PreAuthifname_len;
    u8 PreAuth;
    u8 NasId[16], NasId_len;
    u8 radius_srv_num;
    RADIUS_SRV_INFO radius_srv_info[2];
    u32 PmkidIdx;
    u8 IEEE8021X;
    // Configured settings that are not in use yet; 0: none. A BSS applies them at its next start, a client link before
    // its next connection.
    u32 NextAuthMode, NextCipher;
    SEC_WEP_KEY NextWepKey[4];
    u8 NextDefaultKey; // 1 to 4, which stands for a DefaultKeyId of 0 to 3

    // WPA and RSN elements that the interface sends: index 0 is for the WPA element, index 1 for the RSN element.
    u32 RSNE_Type[2]; // 0: none, 1: WPA, 2: RSN
    u8 RSNE_EID[2], RSNE_Len[2];
    u8 RSNE_Content[2][255];
};

constexpr u32 MAX_PMKID_CACHE = 128;
constexpr u32 PMKID_CACHE_NONE = 255; // value of PMKIDCacheIdx for a station without a cached PMK

// The PMK of a station's earlier 802.1X authentication. With this PMK, the station may associate again without a new
// authentication.
struct PMKID_CACHE_ENTRY {
    u8 BssIndex;
    u8 MAC[ADDR_LEN];
    u8 PMKID[16], PMK[32];
    u32 AddTime; // ticks
    u8 Valid;
};

enum : u32 {
    SEC_KEY_OP_ADD_PAIRWISE = 0,
    SEC_KEY_OP_REMOVE_PAIRWISE = 1,
    SEC_KEY_OP_ADD_GROUP = 2,
    SEC_KEY_OP_REMOVE_GROUP = 3,
};
enum : u32 { SEC_KEY_DIR_TX = 0, SEC_KEY_DIR_RX = 1, SEC_KEY_DIR_BOTH = 2 };

struct SEC_KEY_REQUEST {
    u32 Operation, Direction;
    u32 Cipher; // CIPHER_*
    u8 Wcid, BssIndex, KeyIdx;
    u8 Key[80]; // TKIP: the MIC key for sending is at byte 32, the MIC key for receiving at byte 40
    u8 KeyLen;
    u8 Igtk[32];
    u8 IgtkLen;
    u8 PeerAddr[ADDR_LEN];
    // Serial number of the key (see KeysSent and GroupKeysSent). The result of this request is ignored if a newer key
    // has been sent since.
    u8 Number;
};
