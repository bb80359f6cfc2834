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
enum : u32 { SST_NOT_AUTH = 0, SST_AUTH = 1, SST_ASSOC = 2 };

constexpr u32 CLI_IDX_NONE = 255;

struct VENDOR_CAP { // from a peer's vendor elements
    u32 vn_cap, qlm_cap, ext_vendor_cap;
    u8 vn_ie_seen, qlm_ie_seen;
};

// Each topic keeps its fields together: a newcomer's go into the block of his topic.
struct MAC_TABLE_ENTRY {
    // What each frame asks: one cache line,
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
    // and what it counts for: the next.
    u64 TxPackets, TxBytes, RxPackets, RxBytes;
    u32 OneSecTxCount, OneSecTxBytes, OneSecRxBytes; // read and cleared every second
    u32 LastRxRateWords[2];                          // of the receive vector; decoded when somebody asks
    u32 TxDropped;
    u32 CapFlags;               // STA_CAP_*
    u16 TXBAbitmap, RXBAbitmap; // a bit for each TID with an agreement

    VSMP_ADAPTER *pAd;
    u32 InUse; // the firmware may still know it
    u32 AuthState;
    u8 Challenge[128]; // which it is to send back ciphered
    TX_RATE_WORD HTPhyMode, MaxHTPhyMode, MinHTPhyMode;
    u64 AirTxCount, AirTxFailCount;         // what the chip says it sent and gave up
    u32 McsTxCount[16], McsTxFailCount[16]; // the same, by the MCS that it named with its counts
    u32 UnratedTxCount,
        UnratedTxFailCount;           // counted while the firmware chose their rate, which nobody has asked for yet
    u64 SeenTxPackets, SeenRxPackets; // by whoever asked last: "stacountinfo" marks who moved since
    u32 OneSecTxNoRetryOkCount, OneSecTxRetryOkCount, OneSecTxFailCount;
    s8 AvgRssi[4], LastRssi[4];

    // Who it is.
    APCLI_ENTRY *pApCli;
    u8 bssid[ADDR_LEN];
    u16 Aid;
    u32 ConnectionType; // CONN_TYPE_*
    u8 Leaving;         // off its chain and no longer counted; the type stays until its agreements are taken down

    // Security.
    SEC_CONFIG SecConfig;
    u32 PMKIDCacheIdx;  // PMKID_CACHE_NONE
    u8 UnknownToDaemon; // which counts no hours for this stay
    u32 PrivacyFilter;
    u8 MicFailFlag;
    u8 EnqueueEapolStartTimerRunning; // Start4WayTimer is armed. 1: its PMK was cached, 2: it has to log in
    u32 HandshakeRunning;
    u8 RsnIe[255], RsnIeLen; // the whole element of its association request; 0: none

    // How long it may stay.
    u32 AssocTimeout, StaIdleTimeout, ConnectSeconds;
    u32 LifeCheckCount; // frames that nobody acknowledged since it was heard to do so
    u8 HasAnswered;     // acknowledged one since somebody last looked
    u16 KeepAliveCount;
    u32 AvgTxCount, AvgTxBytes, AvgRxBytes; // of the last seconds
    // Frames with an HT control field that the chip fails to decipher: then it is to leave that field out.
    u32 HTC_ICVErrCnt;
    u8 HTC_AAD_OM_Force, HTC_AAD_OM_Freeze; // the chip was told; one was deciphered, so all is well
    u8 HTC_AAD_OM_CountDown;                // seconds until failures count again
    u16 RefusedAmsdu;                       // one more than the number of an A-MSDU whose later parts may still come
    u32 Activity;                           // seconds since a repeater client sent: an idle one is given up
    u32 SilentSeconds;                      // full ones in which nothing came from it. Unlike IdleSeconds, sending
                                            // to it doesn't begin them anew
    u8 IsNextDoor; // or with another card: its address is heard from there, and what is for it goes to the bridge, too

    // A repeater client's.
    u8 IsReptCli, ReptCliOnWire, ReptCliIsBridge; // its station is no client of ours; it is the bridge itself
    u8 ProxyAddr[ADDR_LEN];                       // its own address toward the root access point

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
    u16 BAOriWcidArray[8]; // those that it receives: above
    u16 BADeclineBitmap;   // TIDs whose peer declined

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
    u8 HearsAtMost; // BW_* + 1, by its latest notice of a width, or by its beacons; 0: it said nothing
    u8 fgAutoTxRateSwitch, SupRateNum;
    RA_PARAM FixedRate; // Type 0: none
    u8 RateRefused;     // the firmware doesn't know its width or fixed rate
    RA_ENTRY_INFO RaEntry;
    RA_INTERNAL_INFO RaInternal;
    u32 TxRateAlg;
    u32 LastTxRate; // a TX_RATE_WORD
    u8 QuickResponse;
    u8 ChannelQuality; // 0 to 100
    u8 NonErpCounted;
};
static_assert(offsetof(MAC_TABLE_ENTRY, TxPackets) == 64 && offsetof(MAC_TABLE_ENTRY, pAd) == 128);

// An access point whose client we are. The two types have a bit each that no other has.
inline bool over_client_link(const MAC_TABLE_ENTRY *entry)
{
    constexpr u32 link_bits = (ENTRY_TYPE_APCLI_ROOT | ENTRY_TYPE_REPEATER_CLI) & ~1u;
    static_assert(!(link_bits & (ENTRY_TYPE_STA_CLIENT | ENTRY_CAT_MCAST)));
    return entry->EntryType & link_bits;
}

struct TR_ENTRY {
    // What each frame asks.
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
    u32 TokenCount[4]; // WCID slots dropped from the software ring while packets remained
    u32 deq_cnt, deq_bytes;
    u8 bIAmBadAtheros, isCached;
    u8 PsQueueState, PsQueueSeconds; // how long it holds packets for somebody who sleeps
    WIFISYS_STA_REC StaRec;
};

// Who has not logged in yet sends and gets nothing but EAPOL: on every road, up, down and from station to station.
inline bool port_passes(const TR_ENTRY &peer, bool eapol) { return peer.PortSecured != PORT_NOT_SECURED || eapol; }

struct MAC_TABLE_COUNTS { // nothing of it outlives a reset of the table
    u16 Size;
    u8 MGroupNum;

    // What the stations have in common; made anew every second.
    u8 fAnyStationInPsm;
    u8 fAllStationRdg[HDEV_BAND_NUM]; // RDG
    u8 fAnyStationIsLegacy[HDEV_BAND_NUM], fAnyStation20Only[HDEV_BAND_NUM], fAnyStationNonGF[HDEV_BAND_NUM];
    u8 fAnyStaFortyIntolerant, fAllStationGainGoodMCS;
};

// In the table, where each frame asks, an entry begins with a cache line; copies on their way to somebody need not.
struct alignas(64) MAC_TABLE_ROW : MAC_TABLE_ENTRY {};

struct MAC_TABLE : MAC_TABLE_COUNTS {
    MAC_TABLE_ENTRY *Hash[256];
    MAC_TABLE_ROW Content[MAX_LEN_OF_MAC_TABLE];
    TR_ENTRY tr_entry[MAX_LEN_OF_TR_TABLE];
};
