// Settings and state of the client links. Over a client link, the card joins another access point as a station.
#pragma once

#include "ql_wifi/records/bss_table.h"
#include "ql_wifi/records/task.h"
#include "ql_wifi/records/wdev.h"
#include "ql_wifi/records/wsc.h"

enum : u32 { // CLIENT_CONN::DownReason
    APCLI_LINKDOWN_NONE = 0,
    APCLI_LINKDOWN_SEND_DEAUTH = 1,
    APCLI_LINKDOWN_SEND_DEASSOC = 2,
    APCLI_LINKDOWN_RECV_DEASSOC = 3, // DownSubReason then contains the 802.11 reason code
    APCLI_LINKDOWN_GOT_DISCONNECT = 4,
    APCLI_LINKDOWN_RECV_DEASSOC_RSP = 5,
};
enum : u32 { // CLIENT_CONN::DownSubReason
    APCLI_DISCONNECT_SUB_NONE = 0,
    APCLI_DISCONNECT_SUB_REPT_CONNECT_TOO_LONG = 1,
    APCLI_DISCONNECT_SUB_IDLE_TOO_LONG = 2,
    APCLI_DISCONNECT_SUB_REMOVE_STA = 3,
    APCLI_DISCONNECT_SUB_APCLI_IF_DOWN = 4,
    APCLI_DISCONNECT_SUB_BEACON_MISS = 5,
    APCLI_DISCONNECT_SUB_RECV_STA_DISASSOC = 6,
    APCLI_DISCONNECT_SUB_RECV_STA_DEAUTH = 7,
    APCLI_DISCONNECT_SUB_MANUAL_DEL_ENTRY = 8,
    APCLI_DISCONNECT_SUB_REPT_BIND_OTHER = 9,
    APCLI_DISCONNECT_SUB_APCLI_CONNECT_TOO_LONG = 10,
};

// The connection of a client link or of a repeater client with the root access point.
struct CLIENT_CONN {
    u32 CtrlState; // APCLI_LINK_*
    u32 SyncState, AuthState, AssocState;
    u8 bValid; // 1: associated with the root access point
    // Index of the root access point's entry in the station table. For a repeater client, 255 means that there is no
    // entry. For a link, the index is valid only while bValid or pre_entry_alloc is 1.
    u8 RootWcid;
    // 1: the station table entry with the index RootWcid is reserved or in use. Becomes 0 after a failed association,
    // or when the connection ends.
    u8 pre_entry_alloc;
    u8 TryLaterCnt; // number of STATUS_TRY_LATER responses since the last successful or refused association
    u16 AuthRetryCnt, AssocRetryCnt;
    u32 DownReason, DownSubReason; // APCLI_LINKDOWN_*, APCLI_DISCONNECT_SUB_*
    VSMP_TIMER AuthTimer, AssocTimer;
};

// The root access point that a link has chosen, and the capabilities and security that both support.
struct JOIN_RECORD {
    char Ssid[SSID_LEN_MAX];
    u8 SsidLen;
    u8 Bssid[ADDR_LEN]; // zeros: no access point is chosen yet
    u8 Channel, BssType;
    u16 CapabilityInfo, BeaconPeriod, Aid, AtimWin;
    u16 Alg; // algorithm of the last authentication request: 0 open system, 1 shared key
    CF_PARM CfParm;
    u8 ExtCap[16];
    u8 SupRate[MAX_LEN_OF_SUPPORTED_RATES], SupRateLen;
    u8 ExtRate[MAX_LEN_OF_SUPPORTED_RATES], ExtRateLen;
    u8 HtCap[26], HtCapLen, HtOp[22];
    u8 ExtChOffset;
    u8 PeerMcsSet[16];
    u8 VhtCap[12], VhtCapLen, VhtOp[5], VhtOpLen;
    EDCA_SET Edca;
    QBSS_LOAD_PARM Qbss;
    u8 QosCap[5];
    VENDOR_CAP VendorCap;
    u16 RsnCap;
    u8 OffersSha256;
    // Authentication modes and ciphers that the link and the access point have in common. If AKMMap is 0, they have
    // negotiated none, and the link's configured modes and ciphers apply.
    u32 AKMMap, PairwiseCipher, GroupCipher;
    u8 RsnIe[MAX_VIE_LEN];
    u16 RsnIeLen;
    s32 Rssi;          // signal of the chosen access point, dBm. Not measured if the link looks for a fixed BSSID
    u8 CellPowerLimit; // power limit that the access point announces, dBm; 255: no limit
    u8 ForWps;         // 1: the link joins only for WPS, without the network's security
};

struct CANDIDATE { // a network that automatic connect may try
    u8 Bssid[ADDR_LEN];
    char Ssid[SSID_LEN_MAX];
    u8 SsidLen;
    u8 Channel;
    s8 Rssi;
    u8 HtCapabilityLen, AddHtInfoLen, AddHtInfo[22];
    u8 VhtCapLen, VhtOpLen, VhtOp[5];
};

struct CANDIDATE_TABLE {
    u8 Nr;
    CANDIDATE Entry[MAX_LEN_OF_BSS_TABLE]; // sorted by signal: the strongest network is last, and is tried first
};

// The settings of a link, and the state of its search for an access point. The whole struct is cleared each time the
// card opens, before the profile is read.
struct LINK_CONFIG {
    JOIN_RECORD MlmeAux;
    u32 AutoConnectMode; // 1: if no access point answers the link's probe requests, the link starts a scan
    u8 Enable, UapsdCapable;
    char WantedSsid[SSID_LEN_MAX];
    u8 WantedSsidLen;
    u8 WantedBssid[ADDR_LEN];     // zeros: any access point with the wanted SSID
    u8 LastFailedBssid[ADDR_LEN]; // BSSID of the last access point with which a join failed
    u8 HasPowerLimit;             // 1: the root access point limits the band's transmit power
    // 1: the wanted network was received on the link's channel, and uses at least the width of the band's channel.
    // Cleared by each join request, and when a CAC begins.
    u8 PeerExist;
    u8 CsaChannel; // channel to which the band switches because the root access point has announced it; 0: none

    // Automatic connect: the link scans, then tries the networks that the scan found, one after the other.
    u8 AutoConnectFlag; // 1: the private command "ApCliAutoConnect" has switched automatic connect on
    u8 ApCliAutoConnectRunning;
    u8 ScanPending; // 1: a scan of automatic connect or of WPS by PIN has started for this link, and has not ended
    // 1: the last scan was cancelled before it found a suitable network. If the link then finds no access point by
    // probe requests, it scans again.
    u8 ScanAgain;
    u32 ScanTime; // tick at which the last scan of automatic connect began; 0: none
    // Number of times that automatic connect has changed the band's width or channel since its last scan.
    u8 BwAdjustCnt;
    CANDIDATE_TABLE CandidateTab;
};

struct APCLI_ENTRY : CLIENT_CONN, LINK_CONFIG {
    WDEV wdev;
    u8 DevCreated;
    // Number of reasons to keep the link disconnected: ScopedLinkDisconnect, WPS, or a network device that is closing.
    // While this number is above 0, the link counts as disabled, although Enable stays as configured.
    u8 Holds;
    u8 ifIndex;
    u16 ProbeReqCnt;
    VSMP_ADAPTER *pAd;
    VSMP_TIMER ProbeTimer;
    char Ssid[SSID_LEN_MAX + 1]; // SSID of the network that the link joined last
    u8 SsidLen;
    // 1: this link and another link lead to the same network, although their SSIDs differ. The driver knows this
    // because one link has received a frame that the other link has sent.
    u8 SharesRootNetwork;
    WSC_CTRL WscControl;
    // 1: a U-APSD service period is open, in which the root access point sends buffered packets. Never set, since a
    // link never sleeps.
    u8 UapsdSpOpen;
    DESIRED_TX_SETTING DesiredTxSetting;
    NET_COUNTERS counters;
    // Time of the last beacon or data frame from the root access point, in ticks. Also set when the link connects, and
    // during scans while the link is connected.
    u32 BeaconRxTime;
    // Time of the last beacon from the root access point, in ticks, and the value of Mlme.Now32 at that time. Both are
    // only logged.
    u32 BeaconTick, BeaconNow32;
    u32 LinkUpTime; // time at which the link last joined a root access point, in ticks; 0: never
    // Channel that the band has left to follow the root access point, or because of radar. The band returns there if
    // the link doesn't connect (restore_channel_if_link_stays_down). 0: the band has no reason to return.
    u8 ReturnChannel;
    // Number of checks, one every 2 s, in which the link was not connected. The count restarts whenever the band leaves
    // a channel to follow the root access point, or because of radar.
    u8 FailedChecks;
    u8 ReplayCounter[8]; // replay counter of the link's reports of TKIP MIC failures
    Completion IfDownDone, LinkDownDone;
    u8 TxopCnt[5];
    // Number of packets dropped because too many requests for repeater clients were queued. Never read.
    u32 ReptInsertDrop;
};
