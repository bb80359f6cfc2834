// Records that the driver sends to the firmware: own MAC addresses (DEV_INFO), BSSs (BSS_INFO) and stations (STA_REC).
// WIFISYS_INFO lists the active records. WIFISYS_REQ carries a change of records to the hardware-control thread.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/lists.h"
#include "ql_wifi/records/rates.h"

struct WDEV;
struct TR_ENTRY;

enum : u32 { DEVINFO_ACTIVE_FEATURE = 0x1 };

enum : u32 {
    BSS_INFO_STATE_NONE = 0,         // the interface has no BSS record
    BSS_INFO_STATE_INACTIVE = 1,     // the BSS has a record, but has not started yet or is stopping
    BSS_INFO_STATE_ACTIVE = 2,       // the BSS is active, but the firmware has not confirmed its record yet
    BSS_INFO_STATE_ACTIVE_ACKED = 3, // the firmware has confirmed the active BSS
};

enum : u32 { // BSS_INFO_ARGUMENT::BssInfoFeature
    BSS_INFO_OWN_MAC = 0x001,
    BSS_INFO_BASIC = 0x002,
    BSS_INFO_RF_CH = 0x004,
    BSS_INFO_PM = 0x008,
    BSS_INFO_UAPSD = 0x010,
    BSS_INFO_ROAM_DETECT = 0x020,
    BSS_INFO_LQ_RM = 0x040,
    BSS_INFO_EXT_BSS = 0x080,
    BSS_INFO_BROADCAST_INFO = 0x100,
    BSS_INFO_SYNC_MODE = 0x200,
};

enum : u32 {
    NETWORK_INFRA = 0x10000,
    NETWORK_P2P = 0x20000,
    NETWORK_IBSS = 0x40000,
    NETWORK_MESH = 0x80000,
    NETWORK_BOW = 0x100000,
    NETWORK_WDS = 0x200000,
};

enum : u32 {
    CONN_TYPE_INFRA_STA = 0x10001,
    CONN_TYPE_INFRA_AP = 0x10002,
    CONN_TYPE_INFRA_BMC = 0x10020,
    CONN_TYPE_P2P_GC = 0x20001,
    CONN_TYPE_P2P_GO = 0x20002,
    CONN_TYPE_IBSS_ADHOC = 0x40004,
    CONN_TYPE_WDS = 0x200010,
};

enum : u8 { STA_REC_STATE_DISCONNECT = 0, STA_REC_STATE_CONNECT = 1, STA_REC_STATE_PORT_SECURE = 2 };

enum : u32 { // WIFISYS_STA_REC::EnableFeature
    STA_REC_BASIC = 0x001,
    STA_REC_RA = 0x002,
    STA_REC_RA_COMM_CFG = 0x004,
    STA_REC_RA_UPDATE = 0x008,
    STA_REC_BF = 0x010,
    STA_REC_AMSDU = 0x020,
    STA_REC_BA = 0x040,
    STA_REC_MODE_FLAGS = 0x100,
    STA_REC_HT_INFO = 0x200,
    STA_REC_VHT_INFO = 0x400,
    STA_REC_AP_PS = 0x800,
};

struct WIFISYS_DEV_INFO {
    u8 OwnMacIdx;
    u8 OwnMacAddr[ADDR_LEN];
    u8 BandIdx;
    u8 Active;
    u32 EnableFeature;
    u8 Acked; // 1: the address is active, and the firmware has confirmed it
    WDEV *pWdev;
    ListLink list;
};

struct BSS_RADIO { // channel of a BSS, as last sent to the firmware
    u8 Channel;
    u8 Centre;
    u8 Width; // BW_*
    bool operator==(const BSS_RADIO &) const = default;
};

struct BSS_INFO_ARGUMENT {
    u32 BssInfoDest; // 2 or 3: the record is sent to the firmware's processor CR4. Other values: to the processor N9
    u32 State;       // BSS_INFO_STATE_*. The record is in BssInfoHead only in the two active states
    u8 OwnMacIdx;
    u8 BssIndex; // index of the BSS in the firmware; 0xFF: no index was free
    u8 Bssid[ADDR_LEN];
    u8 BcMcWlanIdx;
    u8 PeerWlanIdx; // client link: WCID of the root access point
    u32 NetworkType;
    u32 ConnectionType;
    u8 CipherSuit;
    u8 WmmIdx;
    u32 PrioBitmap;   // TX burst: bit n is set if an interface that shares the EDCA set requests bursts for priority n
    u16 TxopArray[9]; // TX burst: TXOP length for each priority, in units of 32 us
    u32 BssInfoFeature;
    TX_RATE_WORD BcTransmit;
    TX_RATE_WORD McTransmit;
    BSS_RADIO Radio;
    WDEV *pWdev;
    ListLink list;
};

struct WIFISYS_STA_REC {
    u8 BssIndex;
    u8 WlanIdx;
    u32 ConnectionType;
    u8 ConnectionState; // STA_REC_STATE_*
    u32 EnableFeature;
    u8 IsNewSta;
    TR_ENTRY *pOwner;
    ListLink list;
};

// Request to send the records DevInfo, StaRec and BssInfo to the firmware. A record without feature bits is not sent.
struct WIFISYS_REQ {
    WDEV *pWdev;
    WIFISYS_DEV_INFO DevInfo;
    WIFISYS_STA_REC StaRec;
    BSS_INFO_ARGUMENT BssInfo;
    void *pPeerInfo; // a PEER_LINK_INFO or RA_PARAM, which the request's handler frees
    u8 SkipTxBurst;
};

// A peer that has left the station table, but still has a record in the chip. Normally, the driver deletes this record
// as soon as the chip has returned all frames for the peer.
struct PEER_REMOVAL {
    WIFISYS_REQ End; // request that deletes the peer's record. pWdev is null in a free slot
    u8 Addr[ADDR_LEN], ReptCliIdx;
    u16 Frames; // number of frames for the peer that the chip had not sent yet at the last 100 ms tick
    // Number of 100 ms ticks since the chip last sent a frame for the peer. Ticks in which the band can't send don't
    // count. After 50 ticks, the driver deletes the record.
    u16 Ticks;
    // 1: our interface to the peer closes or restarts, and the driver has already waited for the chip to send the
    // peer's frames. It doesn't wait a second time.
    u8 Awaited;
    // 1: the chip has a key for the peer. The record is then never deleted early to make room for a new station:
    // without the key, the chip would send the remaining frames unencrypted.
    u8 HasKey;
};

struct WIFISYS_INFO { // lists of the active records, and the peers whose records are deleted later
    u32 DevInfoNum;
    ListLink DevInfoHead;
    u32 BssInfoNum;
    ListLink BssInfoHead;
    u32 StaRecNum;
    ListLink StaRecHead;
    PEER_REMOVAL PeerRemovals[MAX_LEN_OF_MAC_TABLE]; // index: WCID
    u32 PeerRemovalNum;
    SpinLock lock; // taken with BhLock; protects all fields above

    // 1: a client link or repeater client has used beamforming. Repeater clients that connect later get no beamforming.
    // This field is never cleared.
    u8 ApCliBfValid;
};
