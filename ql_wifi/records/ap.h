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

struct ACCESS_CONTROL_LIST { // a query hands it out as it stands
    u32 Policy;              // 0 off, 1 only these, 2 all but these
    u32 Num;
    ACL_ENTRY Entry[MAX_NUM_OF_ACL_LIST];
};
static_assert(sizeof(ACCESS_CONTROL_LIST) == 520);

struct CAST_COUNTERS { // frames for groups; NET_COUNTERS has all
    u64 MulticastTx, BroadcastTx, MulticastRx, BroadcastRx;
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

enum : u32 { GREENAP_REASON_BGND_SCAN = 1 }; // suspend

struct GREENAP_CTRL { // fewer receive chains while no station needs more
    u8 greenap_cap, greenap_allow;
    u32 suspend; // reasons, one bit each
    SpinLock lock;
};

constexpr u32 AUTO_CH_SKIP_NUM = 10;

struct ASKS_AGAIN { // a protected station that was told to: it need not authenticate once more
    u8 BssIndex;
    u8 Addr[ADDR_LEN];
};

struct AP_CFG {
    u8 BssidNum;
    u8 IsRestarting; // and on whose behalf: RestartTurn
    MBSS_ENTRY MBSSID[MAX_MBSSID_NUM];
    APCLI_ENTRY ApCliTab[MAX_APCLI_NUM];
    u8 ApCliNum, ApCliInfInit;
    u8 MbssIfInitDone, MbssIfOf5G; // the devices exist; networks that the 5 GHz file had then
    u32 NoForwardingBTNBSSID;      // between the BSSs
    u32 AutoChannelMask;           // a bit for each BSS that was given no channel
    u8 AutoChannelAtBootup;
    u32 AutoChannelAlg;
    u8 AutoChannelSkipListNum, AutoChannelSkipList[AUTO_CH_SKIP_NUM];
    u32 ACSCheckTime[HDEV_BAND_NUM], ACSCheckCount[HDEV_BAND_NUM]; // seconds between choices, and those passed
    u8 ErpIeContent;
    u32 LegacyBssSeenTime;               // ticks; 0: never. On 2.4 GHz
    u32 NonHtBssSeenTime[HDEV_BAND_NUM]; // the same

    PMKID_CACHE_ENTRY PMKIDCache[MAX_PMKID_CACHE]; // of all BSSs
    ASKS_AGAIN AsksAgain[MAX_LEN_OF_MAC_TABLE];    // by the WCID that it had

    // TKIP counter-measures.
    VSMP_TIMER CMTimer;
    u8 CMTimerRunning, CmAssocBlocked;
    u64 MicFailTime, PrevMicFailTime;

    u8 DtimCount, DtimPeriod;
    u32 StaIdleTimeout;
    u16 EntryLifeCheck;
    u16 PsQueueLifeTime; // s: packets wait so long for somebody who sleeps
    u8 RepeaterEnable, MACRepeaterOuiMode;
    u8 ReptCliCount;  // repeater clients in use
    u8 ApCliUpCount;  // links and repeater clients that are connected
    u8 ApCliUapsdSet; // the links have a setting of their own
    u32 TxOverLinks;  // packets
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

inline std::span<MBSS_ENTRY> bss_list(AccessPoint *card) // those that the card is set up for, open or not
{
    AP_CFG &ap = card->ApCfg;
    return {ap.MBSSID, ap.BssidNum < MAX_MBSSID_NUM ? ap.BssidNum : MAX_MBSSID_NUM};
}

// The network that an interface is. Null: it is a client link.
inline MBSS_ENTRY *bss_of(const WDEV *wdev)
{
    return wdev->wdev_type == WDEV_TYPE_AP ? static_cast<MBSS_ENTRY *>(wdev->func_dev) : nullptr;
}
