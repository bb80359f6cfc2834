// Stations, by WCID.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/capabilities.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/rate_adapt.h"
#include "ql_wifi/records/security.h"
#include "ql_wifi/records/txbf.h"
#include "ql_wifi/records/wifisys.h"

struct WDEV;
struct MBSS_ENTRY;
struct APCLI_ENTRY;

enum : u32 { // EntryType
    ENTRY_TYPE_FREE = 0,
    ENTRY_CAT_MCAST = 0x400,
    ENTRY_TYPE_STA_CLIENT = 0x20001,
    ENTRY_TYPE_APCLI_ROOT = 0x4001,
    ENTRY_TYPE_REPEATER_CLI = 0x40001,
};
// True: entries of this type associate. They are stations, root access points and repeater clients.
constexpr bool can_associate(u32 type)
{
    return type == ENTRY_TYPE_STA_CLIENT || type == ENTRY_TYPE_APCLI_ROOT || type == ENTRY_TYPE_REPEATER_CLI;
}
enum : u32 { SST_NOT_AUTH = 0, SST_AUTH = 1, SST_ASSOC = 2 };

constexpr u32 CLI_IDX_NONE = 255;

struct VENDOR_CAP { // from a peer's vendor elements
    u32 vn_cap, qlm_cap, ext_vendor_cap;
    u8 vn_ie_seen, qlm_ie_seen;
};

// Fields are grouped by topic. A new one goes into the block of its topic.
struct MAC_TABLE_ENTRY {
    // First cache line: what the data path reads for each frame.
    u32 EntryType;
    u32 Sst;
    WDEV *wdev;
    MBSS_ENTRY *pMbss;
    MAC_TABLE_ENTRY *pNext; // same hash chain
    u8 Addr[ADDR_LEN];
    u8 wcid, tr_tb_idx, func_tb_idx;
    u8 ReptCliIdx; // CLI_IDX_NONE: no repeater client
    u32 IdleSeconds;
    u16 BARecWcidArray[8]; // block ack: index of each TID's session, 0 none
    // Second cache line: the counters that it writes.
    u64 TxPackets, TxBytes, RxPackets, RxBytes;
    u32 OneSecTxCount, OneSecTxBytes, OneSecRxBytes; // read and cleared every second
    u32 LastRxRateWords[2]; // of the last receive vector; decoded when a command asks for the rate
    u32 TxDropped;
    u32 CapFlags;               // STA_CAP_*
    u16 TXBAbitmap, RXBAbitmap; // a bit for each TID with an agreement

    VSMP_ADAPTER *pAd;
    u32 InUse; // 1: the firmware may still have a record of it
    u32 AuthState;
    u8 Challenge[128]; // shared-key authentication: the text that it has to send back encrypted
    TX_RATE_WORD HTPhyMode, MaxHTPhyMode, MinHTPhyMode;
    u64 AirTxCount, AirTxFailCount;         // frames that the chip reports as sent, and those of them that failed
    u32 McsTxCount[16], McsTxFailCount[16]; // the same, by MCS
    // Sent at rates that the firmware chose. Added to the counts by MCS when the firmware tells the rate.
    u32 UnratedTxCount, UnratedTxFailCount;
    u64 SeenTxPackets, SeenRxPackets; // at the last "stacountinfo", which marks the stations with new packets
    u32 OneSecTxNoRetryOkCount, OneSecTxRetryOkCount, OneSecTxFailCount;
    s8 AvgRssi[4], LastRssi[4];

    // Identity.
    APCLI_ENTRY *pApCli;
    u8 bssid[ADDR_LEN];
    u16 Aid;
    u32 ConnectionType; // CONN_TYPE_*
    u8 Leaving;         // out of its hash chain and not counted. EntryType stays until its agreements have ended

    // Security.
    SEC_CONFIG SecConfig;
    u32 PMKIDCacheIdx; // PMKID_CACHE_NONE
    u32 PrivacyFilter;
    u8 MicFailFlag;
    u8 EnqueueEapolStartTimerRunning; // Start4WayTimer is armed. 1: its PMK was cached, 2: it has to log in with 802.1X
    u32 HandshakeRunning;
    u8 RsnIe[255], RsnIeLen; // the whole element of its association request; 0: none

    // How long it may stay.
    u32 AssocTimeout, StaIdleTimeout, ConnectSeconds;
    u32 LifeCheckCount; // frames that failed since the last one that it acknowledged
    u8 HasAcked;        // 1: it has acknowledged a frame since the upkeep cleared this
    u16 KeepAliveCount;
    u32 AvgTxCount, AvgTxBytes, AvgRxBytes; // of the last seconds
    // The chip may fail to decrypt frames with an HT control field: some peers include that field in the frame's check
    // value, others leave it out. After HTC_ICV_Err_TH failures the other way is tried. Force: the chip leaves it out.
    // Freeze: a frame was decrypted, and the way stays.
    u32 HTC_ICVErrCnt;
    u8 HTC_AAD_OM_Force, HTC_AAD_OM_Freeze;
    u8 HTC_AAD_OM_CountDown; // seconds until failures count again
    u16 RefusedAmsdu;        // 1 + the sequence number of a refused A-MSDU, whose later parts are refused, too. 0: none
    u32 Activity;            // seconds since a repeater client sent. One for a host on the wire ends after 480
    // Seconds in which nothing came from it. Frames that are sent to it reset IdleSeconds, but not this.
    u32 SilentSeconds;
    u8 IsBehindNeighbourAp; // 1: its frames came from another card or access point. The bridge gets the frames for it,
                            // too

    // Of a repeater client. OnWire: its host is no station of ours. IsBridge: its host is the bridge itself.
    u8 IsReptCli, ReptCliOnWire, ReptCliIsBridge;
    u8 ProxyAddr[ADDR_LEN]; // the address that the root access point knows

    // Protected setup.
    u8 WscPeer, WscCapable;

    // Capabilities that the peer announced.
    u16 CapabilityInfo;
    u8 RateLen, MaxSupportedRate;
    u8 ExtCapInfo[9];
    u8 BssCoexistSupport, FortyMhzIntolerant;
    u8 IsReassocSta;
    u8 Is4x4Peer, Support256QamOn24G;
    VENDOR_CAP VendorCap;
    u8 MmpsMode; // 0 static, 1 dynamic, 3 off
    u8 MpduDensity, MaxRAmpduFactor;
    u8 AMsduSize;  // 1: A-MSDUs up to 7935 bytes
    u8 MaxMpduLen; // VHT: 0 up to 3895 bytes, 1 to 7991, 2 to 11454
    u16 HtCapInfo;
    u8 HtMcsSet[16];
    u32 HtTxBfCap;
    u32 VhtCapInfo;
    u16 VhtRxMcsMap, VhtTxMcsMap;
    u8 AmsduEnable;
    u8 NdpaToken;        // of the next announcement that sounding begins with
    u8 LinkModeFlags[4]; // of an AP-client link

    // Beamforming.
    TXBF_STAREC rStaRecBf;
    TXBF_STATE TxBf;

    // Block ack: index of each TID's session, 0 none.
    u16 BAOriWcidArray[8]; // agreements in which we send. BARecWcidArray above: those in which we receive
    u16 BADeclineBitmap;   // a bit for each TID for which the peer declined an agreement

    // U-APSD.
    u8 ApsdTrigger[4], ApsdDelivery[4], MaxSPLength, ApsdAllAC;
    PacketList UapsdQueue[4];
    NDIS_PACKET *UapsdHeld; // the packet that ends a service period
    u16 UapsdSpCount, UapsdTxCount;

    // Rate adaptation.
    u8 SupportRateMode, SupportCCKMCS, SupportOFDMMCS;
    u32 SupportHTMCS;
    u16 SupportVHTMCS1SS, SupportVHTMCS2SS, SupportVHTMCS3SS, SupportVHTMCS4SS;
    u8 OpModeNotifyValid, OpModeChannelWidth, OpModeRxNss, OpModeRxNssType;
    u8 MaxRxWidth; // widest channel on which it receives, BW_* + 1, from its latest notice or beacon. 0: not told
    u8 fgAutoTxRateSwitch, SupRateNum;
    RA_PARAM FixedRate; // Type 0: none
    u8 RateRefused;     // 1: the firmware did not take its width or fixed rate. It is told again with the next beacon
    RA_ENTRY_INFO RaEntry;
    RA_INTERNAL_INFO RaInternal;
    u32 TxRateAlg;
    u32 LastTxRate; // a TX_RATE_WORD
    u8 QuickResponse;
    u8 ChannelQuality; // 0 to 100
    u8 NonErpCounted;
};
static_assert(offsetof(MAC_TABLE_ENTRY, TxPackets) == 64 && offsetof(MAC_TABLE_ENTRY, pAd) == 128);

// True for a root access point: the peer of a client link or of a repeater client. Each of the two types has a bit that
// no other type has.
inline bool is_root_ap(const MAC_TABLE_ENTRY *entry)
{
    constexpr u32 link_bits = (ENTRY_TYPE_APCLI_ROOT | ENTRY_TYPE_REPEATER_CLI) & ~1u;
    static_assert(!(link_bits & (ENTRY_TYPE_STA_CLIENT | ENTRY_CAT_MCAST)));
    return entry->EntryType & link_bits;
}

struct TR_ENTRY {
    // What the data path reads for each frame.
    u32 EntryType;
    WDEV *wdev;
    u8 wcid, func_tb_idx;
    u8 PortSecured; // PORT_*
    u8 PsMode;      // 0: awake
    u8 LockEntryTx, CurrTxRate;
    u8 OmacIdx;
    u8 enq_cap, deq_cap;
    u32 QueuedPktNum;                 // in tx_queue
    s32 cacheSn[17], previous_sn[17]; // by TID; the last one is that of frames without one
    u8 previous_amsdu_state[17];      // place in its A-MSDU of the frame heard last

    u8 Addr[ADDR_LEN];
    u8 bssid[ADDR_LEN];
    u16 NonQosDataSeq, TxSeq[8];
    PacketList tx_queue[4];
    u32 TokenCount[4]; // places in tx_swq that it lost while it still had packets
    u32 deq_cnt, deq_bytes;
    u8 bIAmBadAtheros, isCached;
    u8 PsQueueState, PsQueueSeconds; // Seconds: how long its packets have waited because it sleeps
    WIFISYS_STA_REC StaRec;
};

// False: the frame is dropped. A station that has not logged in sends and gets EAPOL frames only, whether the other end
// is the access point, a host behind it or another station.
inline bool may_pass_port(const TR_ENTRY &peer, bool eapol) { return peer.PortSecured != PORT_NOT_SECURED || eapol; }

struct MAC_TABLE_COUNTS { // all cleared when the table is reset
    u16 Size;
    u8 MGroupNum;

    // What the stations have in common; computed every second.
    u8 fAnyStationInPsm;
    u8 fAllStationRdg[HDEV_BAND_NUM]; // RDG
    u8 fAnyStationIsLegacy[HDEV_BAND_NUM], fAnyStation20Only[HDEV_BAND_NUM], fAnyStationNonGF[HDEV_BAND_NUM];
    u8 fAnyStaFortyIntolerant, fAllStationGainGoodMCS;
};

// An entry of the table begins at a cache line, since the data path reads it for each frame. Copies of an entry need no
// alignment.
struct alignas(64) MAC_TABLE_ROW : MAC_TABLE_ENTRY {};

struct MAC_TABLE : MAC_TABLE_COUNTS {
    MAC_TABLE_ENTRY *Hash[256];
    MAC_TABLE_ROW Content[MAX_LEN_OF_MAC_TABLE];
    TR_ENTRY tr_entry[MAX_LEN_OF_TR_TABLE];
};
