// The station table. Each WCID has a MAC_TABLE_ENTRY with the properties of a station or root access point, and a
// TR_ENTRY with its transmit queues and the state of its port. The group frames of an interface also have a WCID.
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
// True: an entry of this type belongs to a peer with an association: to a station, or to the root access point of a
// client link or repeater client.
constexpr bool is_peer_type(u32 type)
{
    return type == ENTRY_TYPE_STA_CLIENT || type == ENTRY_TYPE_APCLI_ROOT || type == ENTRY_TYPE_REPEATER_CLI;
}
enum : u32 { SST_NOT_AUTH = 0, SST_AUTH = 1, SST_ASSOC = 2 };

constexpr u32 CLI_IDX_NONE = 255;

struct VENDOR_CAP { // capabilities in a peer's vendor elements
    u32 vn_cap, qlm_cap, ext_vendor_cap;
    u8 vn_ie_seen, qlm_ie_seen;
};

// Fields are grouped by topic. A new field belongs to the group of its topic.
struct MAC_TABLE_ENTRY {
    // First cache line: fields that the data path uses for most frames.
    u32 EntryType;
    u32 Sst;
    WDEV *wdev;
    MBSS_ENTRY *pMbss;
    MAC_TABLE_ENTRY *pNext; // next entry in the hash chain
    u8 Addr[ADDR_LEN];
    u8 wcid, tr_tb_idx, func_tb_idx;
    u8 ReptCliIdx; // index of the repeater client that the entry is for, or CLI_IDX_NONE
    u32 IdleSeconds;
    // For each TID, the block-ack session in which we receive from the peer: its index in BARecEntry. 0: no session.
    u16 BARecWcidArray[8];
    // Second cache line: mainly counters that the data path updates for most frames.
    u64 TxPackets, TxBytes, RxPackets, RxBytes;
    u32 OneSecTxCount, OneSecTxBytes, OneSecRxBytes; // numbers of frames and bytes in the current second
    // First words of the last receive vector that came with a unicast frame from the peer. rx_vector_rate() decodes the
    // rate.
    u32 LastRxRateWords[2];
    u32 TxDropped;
    u32 CapFlags;               // STA_CAP_*
    u16 TXBAbitmap, RXBAbitmap; // bit n: a block-ack session in which we send (TX) or receive (RX) is active for TID n

    VSMP_ADAPTER *pAd;
    // 1: the WCID is in use. The field stays 1 after the peer was deleted, until the firmware has disconnected the
    // peer.
    u32 InUse;
    u32 AuthState;
    u8 Challenge[128]; // text that the station has to send back encrypted (shared-key authentication)
    TX_RATE_WORD HTPhyMode, MaxHTPhyMode, MinHTPhyMode;
    // AirTxCount: frames to the peer that the chip has sent. AirTxFailCount: how many of these frames failed.
    u64 AirTxCount, AirTxFailCount;
    u32 McsTxCount[16], McsTxFailCount[16]; // frames sent and failed for each HT or VHT MCS
    // Numbers of frames whose rate is not known yet, because the firmware chose it. They are added to McsTxCount and
    // McsTxFailCount when the firmware reports the rate.
    u32 UnratedTxCount, UnratedTxFailCount;
    // Packet counts at the last command "stacountinfo". The command highlights counts that have changed since.
    u64 SeenTxPackets, SeenRxPackets;
    u32 OneSecTxNoRetryOkCount, OneSecTxRetryOkCount, OneSecTxFailCount;
    s8 AvgRssi[4], LastRssi[4];

    // Identity.
    APCLI_ENTRY *pApCli;
    u8 bssid[ADDR_LEN];
    u16 Aid;
    u32 ConnectionType; // CONN_TYPE_*
    // 1: the entry is being deleted. It is in no hash chain and in no station count, but keeps its EntryType until its
    // block-ack sessions have ended.
    u8 Leaving;

    // Security.
    SEC_CONFIG SecConfig;
    u32 PMKIDCacheIdx; // index of the station's cached PMK in PMKIDCache, or PMKID_CACHE_NONE
    u32 PrivacyFilter;
    u8 MicFailFlag;
    // What Start4WayTimer will start when it expires. 1: the 4-way handshake with a cached PMK. 2: the 802.1X
    // authentication. 0: the timer is not running, or the station uses a PSK.
    u8 EnqueueEapolStartTimerRunning;
    u32 HandshakeRunning;
    u8 RsnIe[255], RsnIeLen; // complete RSN or WPA element of the peer; RsnIeLen is 0 if there is none

    // Timeouts of the peer, and measurements of its activity.
    u32 AssocTimeout, StaIdleTimeout, ConnectSeconds;
    u32 LifeCheckCount; // frames that failed since the station last acknowledged a frame
    u8 HasAcked; // 1: the station has acknowledged a frame since update_idle_and_connect_time() cleared this flag
    u16 KeepAliveCount;
    u32 AvgTxCount, AvgTxBytes, AvgRxBytes; // moving averages of the counts per second
    // In frames with an HT control field, the MIC covers one of two sets of header fields (AAD), depending on the peer.
    // After more than HTC_ICV_Err_TH decryption errors, the driver selects the other set. HTC_AAD_OM_Force: the
    // selected set, 0 or 1. HTC_AAD_OM_Freeze: 1 after a frame with an HT control field was decrypted. The driver then
    // keeps the selected set until the station associates again.
    u32 HTC_ICVErrCnt;
    u8 HTC_AAD_OM_Force, HTC_AAD_OM_Freeze;
    u8 HTC_AAD_OM_CountDown; // seconds until decryption failures are counted again
    // 1 + sequence number of a refused A-MSDU, so that its later subframes are refused, too; 0: none
    u16 RefusedAmsdu;
    // Seconds since the repeater client last sent a packet of its host. After 480 s, the driver disconnects the client
    // of a wired host, but never the client of the bridge itself.
    u32 Activity;
    // Seconds without a data frame from the peer. Frames to the peer can reset IdleSeconds, but not this field.
    u32 SilentSeconds;
    // 1: the station seems to have moved to another card or access point, because frames with its address came from
    // there. Frames that other stations of the BSS send to this station then go to the bridge, too, but only while
    // nothing is received from this station.
    u8 IsBehindNeighbourAp;

    // Only for repeater clients. ReptCliOnWire is 1 if the client's host is not a station of this card. ReptCliIsBridge
    // is 1 if the host is the bridge itself.
    u8 IsReptCli, ReptCliOnWire, ReptCliIsBridge;
    u8 ProxyAddr[ADDR_LEN]; // MAC address that the repeater client uses at the root access point

    // WPS.
    u8 WscPeer, WscCapable;

    // Capabilities of the peer.
    u16 CapabilityInfo;
    u8 RateLen, MaxSupportedRate;
    u8 ExtCapInfo[9];
    u8 BssCoexistSupport, FortyMhzIntolerant;
    u8 IsReassocSta;
    u8 Is4x4Peer, Support256QamOn24G;
    VENDOR_CAP VendorCap;
    u8 MmpsMode; // spatial multiplexing power save: 0 static, 1 dynamic, 3 off
    u8 MpduDensity, MaxRAmpduFactor;
    // 1: the peer receives A-MSDUs of up to 7935 bytes, 0: up to 3839 bytes. Only logged.
    u8 AMsduSize;
    // Longest MPDU that a VHT peer can receive. 0: 3895 bytes. 1: 7991 bytes. 2: 11454 bytes. No code reads this field.
    u8 MaxMpduLen;
    u16 HtCapInfo;
    u8 HtMcsSet[16];
    u32 HtTxBfCap;
    u32 VhtCapInfo;
    u16 VhtRxMcsMap, VhtTxMcsMap;
    u8 AmsduEnable;
    u8 NdpaToken;        // dialog token of the next NDP announcement, which begins a beamforming sounding
    u8 LinkModeFlags[4]; // mode flags of a client link for the firmware's station record; never set

    // Beamforming.
    TXBF_STAREC rStaRecBf;
    TXBF_STATE TxBf;

    // Block ack. For each TID, the session in which we send to the peer: its index in BAOriEntry. 0: no session.
    u16 BAOriWcidArray[8];
    // bit n: the peer has declined a block-ack session for TID n, and has not requested one itself since
    u16 BADeclineBitmap;

    // U-APSD.
    u8 ApsdTrigger[4], ApsdDelivery[4], MaxSPLength, ApsdAllAC;
    PacketList UapsdQueue[4];
    NDIS_PACKET *UapsdHeld; // packet that ends the current service period; never set
    u16 UapsdSpCount, UapsdTxCount;

    // Rate adaptation.
    u8 SupportRateMode, SupportCCKMCS, SupportOFDMMCS;
    u32 SupportHTMCS;
    u16 SupportVHTMCS1SS, SupportVHTMCS2SS, SupportVHTMCS3SS, SupportVHTMCS4SS;
    u8 OpModeNotifyValid, OpModeChannelWidth, OpModeRxNss, OpModeRxNssType;
    // 1 + the widest channel width (BW_*) that the peer has announced for reception; 0: no limit was announced
    u8 MaxRxWidth;
    u8 fgAutoTxRateSwitch, SupRateNum;
    RA_PARAM FixedRate; // Type 0: the rate is not fixed
    RA_ENTRY_INFO RaEntry;
    RA_INTERNAL_INFO RaInternal;
    u32 TxRateAlg;
    u32 LastTxRate; // bits of the TX_RATE_WORD that the driver last selected for the peer
    u8 QuickResponse;
    u8 ChannelQuality; // 0 to 100
    u8 NonErpCounted;
};
static_assert(sizeof(void *) < 8 ||
              (offsetof(MAC_TABLE_ENTRY, TxPackets) == 64 && offsetof(MAC_TABLE_ENTRY, pAd) == 128));

// True: the entry is a root access point, the peer of a client link or of a repeater client. Both entry types have a
// bit that no other type has.
inline bool is_root_ap(const MAC_TABLE_ENTRY *entry)
{
    constexpr u32 link_bits = (ENTRY_TYPE_APCLI_ROOT | ENTRY_TYPE_REPEATER_CLI) & ~1u;
    static_assert(!(link_bits & (ENTRY_TYPE_STA_CLIENT | ENTRY_CAT_MCAST)));
    return entry->EntryType & link_bits;
}

struct TR_ENTRY {
    // Fields that the data path uses for most frames.
    u32 EntryType;
    WDEV *wdev;
    u8 wcid, func_tb_idx;
    u8 PortSecured; // PORT_*
    u8 PsMode;      // always 0 (awake), because the chip handles power save
    u8 LockEntryTx, CurrTxRate;
    u8 OmacIdx;
    u8 enq_cap, deq_cap;
    u32 QueuedPktNum; // packets in tx_queue
    // Detection of duplicates, by TID. The last element is for frames without a TID. -1: no frame was received.
    // cacheSn: sequence number of the last frame or fragment. The number of an A-MSDU is stored only after its last
    // subframe. previous_sn: sequence number of the last A-MSDU subframe.
    s32 cacheSn[17], previous_sn[17];
    u8 previous_amsdu_state[17]; // position of the last subframe in its A-MSDU: SUBFRAME_*

    u8 Addr[ADDR_LEN];
    u8 bssid[ADDR_LEN];
    u16 NonQosDataSeq, TxSeq[8];
    PacketList tx_queue[4];
    u32 TokenCount[4]; // always 0, since no code increments these counters
    u32 deq_cnt, deq_bytes;
    u8 bIAmBadAtheros, isCached;
    u8 PsQueueState, PsQueueSeconds; // always 0, because the chip handles power save
    WIFISYS_STA_REC StaRec;
};

// False: the frame must be dropped. A station whose port is closed may only send and receive EAPOL frames. The rule
// also covers frames that the station exchanges with another station or with a host behind the access point.
inline bool may_pass_port(const TR_ENTRY &peer, bool eapol) { return peer.PortSecured != PORT_NOT_SECURED || eapol; }

struct MAC_TABLE_COUNTS { // MacTableReset() clears all these fields
    u16 Size;
    u8 MGroupNum;

    // Common properties of the stations, updated every second.
    u8 fAnyStationInPsm;
    u8 fAllStationRdg[HDEV_BAND_NUM]; // 1: all stations of the band support RDG (reverse direction grant)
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
