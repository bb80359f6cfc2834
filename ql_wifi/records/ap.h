// The access point's BSSs, and what they share with its links as a client.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/apcli.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/wdev.h"
#include "ql_wifi/records/wsc.h"

#include <span>

constexpr u32 MAX_NUM_OF_ACL_LIST = 64;

struct ACL_ENTRY {
    u8 Addr[ADDR_LEN];
    u16 reserved;
};

struct ACCESS_CONTROL_LIST { // a query copies it to the caller: the layout is fixed
    u32 Policy;              // 0 off, 1 only these, 2 all but these
    u32 Num;
    ACL_ENTRY Entry[MAX_NUM_OF_ACL_LIST];
};
static_assert(sizeof(ACCESS_CONTROL_LIST) == 520);

struct GROUP_FRAME_COUNTERS { // frames for groups; NET_COUNTERS has all
    u64 MulticastTx, BroadcastTx, MulticastRx, BroadcastRx;
    u32 TxDropped, RxDropped;
};

struct MBSS_ENTRY { // the interface comes first: a pointer to one is a pointer to the other
    WDEV wdev;
    u32 mbss_idx;
    char Ssid[SSID_LEN_MAX + 1];
    u8 SsidLen;
    u8 HideSSID;
    u32 NoForwarding; // 1: its stations can't reach each other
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
    GROUP_FRAME_COUNTERS cast;
    u8 SecRandom[192], SecRandomTail[16];
};

enum : u32 { GREENAP_REASON_BGND_SCAN = 1 }; // suspend

struct GREENAP_CTRL { // fewer receive chains while no station needs more
    u8 greenap_cap, greenap_allow;
    u32 suspend; // reasons, one bit each
    SpinLock lock;
};

constexpr u32 AUTO_CH_SKIP_NUM = 10;

// A station with protected management frames that was told to associate again later. It need not authenticate again.
struct ASSOC_COMEBACK {
    u8 BssIndex;
    u8 Addr[ADDR_LEN];
};

struct AP_CFG {
    u8 BssidNum;
    u8 IsRestarting; // not 0 while BSSs restart. Set by RestartLock
    MBSS_ENTRY MBSSID[MAX_MBSSID_NUM];
    APCLI_ENTRY ApCliTab[MAX_APCLI_NUM];
    u8 ApCliNum, ApCliInfInit;
    // InitDone: the networks' devices exist. IfOf5G: networks that the 5 GHz profile had when they were made.
    u8 MbssIfInitDone, MbssIfOf5G;
    u32 NoForwardingBTNBSSID; // 1: stations of different BSSs can't reach each other
    u32 AutoChannelMask;      // a bit for each BSS that was given no channel
    u8 AutoChannelAtBootup;
    u32 AutoChannelAlg;
    u8 AutoChannelSkipListNum, AutoChannelSkipList[AUTO_CH_SKIP_NUM];
    u32 ACSCheckTime[HDEV_BAND_NUM], ACSCheckCount[HDEV_BAND_NUM]; // seconds between choices, and those passed
    u8 ErpIeContent;
    u32 LegacyBssSeenTime;               // ticks; 0: never. On 2.4 GHz
    u32 NonHtBssSeenTime[HDEV_BAND_NUM]; // the same

    PMKID_CACHE_ENTRY PMKIDCache[MAX_PMKID_CACHE];      // of all BSSs
    ASSOC_COMEBACK AssocComeback[MAX_LEN_OF_MAC_TABLE]; // by the WCID that the station had

    // TKIP counter-measures.
    VSMP_TIMER CMTimer;
    u8 CMTimerRunning, CmAssocBlocked;
    u64 MicFailTime, PrevMicFailTime;

    u8 DtimCount, DtimPeriod;
    u32 StaIdleTimeout;
    u16 EntryLifeCheck;
    u16 PsQueueLifeTime; // s for which packets wait for a sleeping station
    u8 RepeaterEnable, MACRepeaterOuiMode;
    u8 ReptCliCount;  // repeater clients in use
    u8 ApCliUpCount;  // links and repeater clients that are connected
    u8 ApCliUapsdSet; // 1: the links have a U-APSD setting of their own
};

struct BCN_WATCH { // of a band: whether its beacons are sent and the firmware serves its BSSs
    u32 MissCount; // checks in a row that saw none
    u32 SentCount;
    u8 UnservedSeconds; // seconds in a row in which the firmware did not serve one of its BSSs
    u8 Restarts;        // restarts of the band for this reason, 3 at most
};

struct AccessPoint {
    AP_CFG ApCfg;
    BCN_WATCH BcnWatch[HDEV_BAND_NUM];
    GREENAP_CTRL GreenAp;
};

inline std::span<MBSS_ENTRY> bss_list(AccessPoint *card) // all BSSs that the card is configured for, open or not
{
    AP_CFG &ap = card->ApCfg;
    return {ap.MBSSID, ap.BssidNum < MAX_MBSSID_NUM ? ap.BssidNum : MAX_MBSSID_NUM};
}

// The network that an interface is. Null: it is a client link.
inline MBSS_ENTRY *bss_of(const WDEV *wdev)
{
    return wdev->wdev_type == WDEV_TYPE_AP ? static_cast<MBSS_ENTRY *>(wdev->func_dev) : nullptr;
}
