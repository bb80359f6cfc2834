// Client links: our card as a station of other access points.
#pragma once

#include "ql_wifi/records/bss_table.h"
#include "ql_wifi/records/task.h"
#include "ql_wifi/records/wdev.h"
#include "ql_wifi/records/wsc.h"

enum : u32 { // DownReason
    APCLI_LINKDOWN_NONE = 0,
    APCLI_LINKDOWN_SEND_DEAUTH = 1,
    APCLI_LINKDOWN_SEND_DEASSOC = 2,
    APCLI_LINKDOWN_RECV_DEASSOC = 3, // DownSubReason is then the 802.11 reason
    APCLI_LINKDOWN_GOT_DISCONNECT = 4,
    APCLI_LINKDOWN_RECV_DEASSOC_RSP = 5,
};
enum : u32 { // DownSubReason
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

struct CLIENT_CONN { // with a root access point: that of a link, or of a repeater client over one
    u32 CtrlState;   // APCLI_LINK_*
    u32 SyncState, AuthState, AssocState;
    u8 bValid;   // connected
    u8 RootWcid; // the root access point's station entry. None: 0 for a link (ask bValid), 255 for a repeater client
    u8 pre_entry_alloc; // 1: RootWcid is reserved, and the association is not complete
    u16 AuthRetryCnt, AssocRetryCnt;
    u32 DownReason, DownSubReason; // APCLI_LINKDOWN_*, APCLI_DISCONNECT_SUB_*
    VSMP_TIMER AuthTimer, AssocTimer;
};

struct JOIN_RECORD { // the root access point that was chosen, and what both sides can
    char Ssid[SSID_LEN_MAX];
    u8 SsidLen;
    u8 Bssid[ADDR_LEN]; // zeros: none yet
    u8 Channel, BssType;
    u16 CapabilityInfo, BeaconPeriod, Aid, AtimWin;
    u16 Alg; // of the last authentication: 0 open, 1 shared key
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
    u32 AKMMap, PairwiseCipher, GroupCipher; // what both sides speak; no AKM: the link's configured sets
    u8 RsnIe[MAX_VIE_LEN];
    u16 RsnIeLen;
    s32 Rssi;          // the best one of this search
    u8 CellPowerLimit; // dBm; 255: none
    u8 ForWps;         // 1: joined for protected setup only, without a login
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
    CANDIDATE Entry[MAX_LEN_OF_BSS_TABLE]; // the strongest one last
};

struct UNCONFIRMED_SWITCH { // the band moved after its root access point, which it has not heard there yet
    u8 From, To;            // To 0: there is none
    u8 Root[ADDR_LEN];      // the last access point that the link has joined
    u8 FailedChecks;        // checks in vain, one every 2 s. After 5 the band goes back
};

// The settings of a link, and the state of its search for an access point. Each open of the card clears the whole
// record before it reads the profile.
struct LINK_CONFIG {
    JOIN_RECORD MlmeAux;
    u32 AutoConnectMode; // 1: automatic connect may start by itself when a join fails
    u8 Enable, UapsdCapable;
    char WantedSsid[SSID_LEN_MAX];
    u8 WantedSsidLen;
    u8 WantedBssid[ADDR_LEN];     // zeros: any
    u8 LastFailedBssid[ADDR_LEN]; // the last access point that did not let the link in
    u8 HasPowerLimit;             // 1: its root access point announced a power limit, which holds for the band
    u8 PeerExist;                 // 1: its network was heard on its channel
    u8 CsaChannel;                // the channel that the root access point announced and the band moves to

    // Automatic connect: a scan, then one network after the other.
    u8 AutoConnectFlag; // 1: asked for
    u8 ApCliAutoConnectRunning;
    u8 ScanPending; // a scan was started for this link and has not ended
    u8 ScanAgain;   // 1: that scan was cancelled. The next join that fails begins another
    u8 BwAdjustCnt; // bandwidths changed during this run
    CANDIDATE_TABLE CandidateTab;
};

struct APCLI_ENTRY : CLIENT_CONN, LINK_CONFIG {
    WDEV wdev;
    u8 DevCreated;
    u8 Holds; // parts of the driver that keep the link down. Above 0 it counts as disabled; Enable stays as configured
    u8 ifIndex;
    u16 ProbeReqCnt;
    VSMP_ADAPTER *pAd;
    VSMP_TIMER ProbeTimer;
    char Ssid[SSID_LEN_MAX + 1]; // of the network that it is connected to
    u8 SsidLen;
    u8 SharesRootNetwork; // 1: this link and another one lead to the same network, since one heard what the other sent
    WSC_CTRL WscControl;
    u8 UapsdSpOpen; // 1: the root access point is sending the packets that it held back
    DESIRED_TX_SETTING DesiredTxSetting;
    NET_COUNTERS counters;
    u32 BeaconRxTime;            // ticks: a beacon or data of the root access point
    u32 BeaconTick, BeaconNow32; // its last beacon as it was received: ticks, and the clock's second
    u32 LinkUpTime;              // ticks
    UNCONFIRMED_SWITCH UnconfirmedSwitch;
    u8 ReplayCounter[8]; // of its reports of MIC failures
    Completion IfDownDone, LinkDownDone;
    u8 TxopCnt[5];
    u32 ReptInsertDrop; // packets dropped while too many repeater clients were on their way
};
