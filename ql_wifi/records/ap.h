// The access point's BSSs and the links that it has as a client.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/wdev.h"
#include "ql_wifi/records/wsc.h"

constexpr u32 MAX_NUM_OF_ACL_LIST = 64;

struct ACL_ENTRY {
    u8 Addr[ADDR_LEN];
    u16 reserved;
};

struct ACCESS_CONTROL_LIST { // a query hands it out as it stands
    u32 Policy;              // 0 off, 1 only these, 2 all but these
    u32 Num;
    ACL_ENTRY Entry[MAX_NUM_OF_ACL_LIST];
};
static_assert(sizeof(ACCESS_CONTROL_LIST) == 520);

constexpr u8 MCS_AUTO = 33;

struct DESIRED_TX_SETTING { // of a BSS or a link; overrules the rate adaptation
    u16 MCS : 7;            // MCS_AUTO: none
    u16 reserved : 4;
    u16 FixedTxMode : 3; // FIXED_TXMODE_*
    u16 reserved2 : 2;
};

struct NET_COUNTERS { // as the statistics callback reports them
    u32 RxCount, TxCount, ReceivedByteCount, TransmittedByteCount, RxErrorCount, TxErrorCount, mcPktsRx;
};

struct CAST_COUNTERS { // frames by kind of receiver
    u64 UnicastTx, MulticastTx, BroadcastTx, UnicastRx, MulticastRx, BroadcastRx;
    u32 TxDropped, RxDropped;
};

struct MBSS_ENTRY { // the interface comes first: a pointer to one is a pointer to the other
    WDEV wdev;
    u32 mbss_idx;
    char Ssid[SSID_LEN_MAX + 1];
    u8 SsidLen;
    u8 HideSSID;
    u32 NoForwarding; // between its own stations
    u8 bDLSCapable, UapsdCapable;
    u8 bWmmCapableSaved; // as configured, for when the wireless mode allows it again
    DESIRED_TX_SETTING DesiredTxSetting;
    u16 CapabilityInfo;
    ACCESS_CONTROL_LIST AccessControlList;
    WSC_CTRL WscControl;
    u16 VLAN_VID, VLAN_Priority;
    u16 StationKeepAliveTime;
    s8 RssiLowForStaKickOut, AssocReqRssiThres;
    u16 MaxStaNum, StaCount;
    u32 PMKCachePeriod; // ticks
    u8 VLAN_Tag;        // delivered frames carry the tag
    NET_COUNTERS counters;
    CAST_COUNTERS cast;
    u8 SecRandom[192], SecRandomTail[16];
};

struct APCLI_ENTRY {
    WDEV wdev;
    u8 DevCreated, Enable, bValid;
    u8 Holds; // while somebody holds it, it counts as disabled; Enable stays its owner's
    u8 ifIndex;
    VSMP_ADAPTER *pAd;
    u8 RootWcid;
    s8 RootTabIdx; // of the root access point; negative: none
    char WantedSsid[SSID_LEN_MAX];
    u8 WantedSsidLen;
    u8 WantedBssid[ADDR_LEN];
    char Ssid[SSID_LEN_MAX + 1];
    u8 SsidLen;
    WSC_CTRL WscControl;
    EDCA_SET Edca;                // of the root access point
    u8 UapsdCapable, UapsdSpOpen; // the root access point sends what it held back
    DESIRED_TX_SETTING DesiredTxSetting;
    NET_COUNTERS counters;
    u32 LastRxTime; // ticks
    u32 CtrlState, SyncState, AuthState, AssocState;
    VSMP_TIMER ProbeTimer, AuthTimer, AssocTimer;
    u32 BeaconTick, BeaconNow32; // when the root access point was heard last: ticks, and the clock's second
};

enum : u32 { GREENAP_REASON_BGND_SCAN = 1 }; // suspend

struct GREENAP_CTRL { // fewer receive chains while no station needs more
    u8 greenap_cap, greenap_allow;
    u32 suspend; // reasons, one bit each
    SpinLock lock;
};

constexpr u32 AUTO_CH_SKIP_NUM = 10;

struct AP_CFG {
    u8 BssidNum;
    u8 IsRestarting; // by a command, on the thread of these
    MBSS_ENTRY MBSSID[MAX_MBSSID_NUM];
    APCLI_ENTRY ApCliTab[MAX_APCLI_NUM];
    u8 ApCliNum, ApCliInfInit;
    u8 MbssIfInitDone;
    u32 NoForwardingBTNBSSID; // between the BSSs
    u32 AutoChannelMask;      // a bit for each BSS that was given no channel
    u8 AutoChannelAtBootup;
    u32 AutoChannelAlg;
    u8 AutoChannelSkipListNum, AutoChannelSkipList[AUTO_CH_SKIP_NUM];
    u32 ACSCheckTime[HDEV_BAND_NUM], ACSCheckCount[HDEV_BAND_NUM]; // seconds between choices, and those passed
    u8 ApCliAutoConnectRunning;                                    // a scan looks for the links' networks
    u8 ErpIeContent;
    u32 LegacyBssSeenTime;               // ticks; 0: never. On 2.4 GHz
    u32 NonHtBssSeenTime[HDEV_BAND_NUM]; // the same

    PMKID_CACHE_ENTRY PMKIDCache[MAX_PMKID_CACHE]; // of all BSSs

    // TKIP counter-measures.
    VSMP_TIMER CMTimer;
    u8 CMTimerRunning, CmAssocBlocked;
    u64 MicFailTime, PrevMicFailTime;

    struct { // the shared-key exchange that is under way
        u8 Addr[ADDR_LEN], Challenge[128];
    } ApAuthAux;

    u8 DtimCount, DtimPeriod;
    u32 StaIdleTimeout;
    u16 EntryLifeCheck;
    u16 PsQueueLifeTime; // s: packets wait so long for somebody who sleeps
    u8 RepeaterEnable, MACRepeaterOuiMode;
    u8 ReptCliCount;  // repeater clients in use
    u8 ApCliUapsdSet; // the links have a setting of their own
};

struct BCN_WATCH { // does a band send its beacons?
    u32 MissCount; // checks in a row that saw none
    u32 SentCount;
    u8 DeadSeconds; // in a row that the firmware did not know one of its BSSs, or was on another channel,
    u8 Restarts;    // and how often that was answered
};

struct AccessPoint {
    AP_CFG ApCfg;
    BCN_WATCH BcnWatch[HDEV_BAND_NUM];
    GREENAP_CTRL GreenAp;
};
