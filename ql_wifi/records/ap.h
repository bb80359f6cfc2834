// Settings and state of the access point: its BSSs, the card's client links, and the settings that all of them share.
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

// List of the stations that may or may not join a BSS. A query copies this struct to a user program, so its layout must
// not change.
struct ACCESS_CONTROL_LIST {
    u32 Policy; // 0: off, 1: only listed stations may join, 2: only unlisted stations may join
    u32 Num;
    ACL_ENTRY Entry[MAX_NUM_OF_ACL_LIST];
};
static_assert(sizeof(ACCESS_CONTROL_LIST) == 520);

// Counters of one BSS. The first four fields count group frames. TxDropped counts all frames that the slow path
// dropped, unicast and group frames alike. RxDropped counts dropped unicast frames.
struct GROUP_AND_DROP_COUNTERS {
    u64 MulticastTx, BroadcastTx, MulticastRx, BroadcastRx;
    u32 TxDropped, RxDropped;
};

struct MBSS_ENTRY { // settings and state of one BSS
    WDEV wdev;
    u32 mbss_idx;
    char Ssid[SSID_LEN_MAX + 1];
    u8 SsidLen;
    u8 HideSSID;
    u32 NoForwarding; // 1: stations of this BSS can't reach each other
    u8 bDLSCapable, UapsdCapable;
    // Configured value of wdev.bWmmCapable. The private command "WirelessMode" copies it back to wdev.bWmmCapable. At
    // present, both values are always equal.
    u8 bWmmCapableSaved;
    DESIRED_TX_SETTING DesiredTxSetting;
    u16 CapabilityInfo;
    ACCESS_CONTROL_LIST AccessControlList;
    WSC_CTRL WscControl;
    u16 VLAN_VID, VLAN_Priority;
    u16 StationKeepAliveTime;
    s8 RssiLowForStaKickOut, AssocReqRssiThres;
    u16 MaxStaNum, StaCount;
    u32 PMKCachePeriod; // ticks
    // 0: the chip removes the VLAN tag from frames that are sent in fragments. 1: these frames keep their tag.
    // Unfragmented frames always keep their tag.
    u8 VLAN_Tag;
    NET_COUNTERS counters;
    GROUP_AND_DROP_COUNTERS cast;
    u8 SecRandom[192], SecRandomTail[16];
};

enum : u32 { GREENAP_REASON_BGND_SCAN = 1 }; // bits of GREENAP_CTRL::suspend

// Green AP saves power: while no station needs several receive chains, the chip uses fewer of them
struct GREENAP_CTRL {
    u8 greenap_cap, greenap_allow;
    u32 suspend; // bits GREENAP_REASON_*; Green AP is suspended while one of them is set
    SpinLock lock;
};

constexpr u32 AUTO_CH_SKIP_NUM = 10;

// A station that was told to associate again later (STATUS_TRY_LATER), because its old association uses protected
// management frames. It need not authenticate again, unless the BSS uses shared-key authentication.
struct ASSOC_COMEBACK {
    u8 BssIndex;
    u8 Addr[ADDR_LEN];
};

struct AP_CFG {
    u8 BssidNum;
    u8 IsRestarting; // not 0: a thread holds a RestartLock, for example to restart a band
    MBSS_ENTRY MBSSID[MAX_MBSSID_NUM];
    APCLI_ENTRY ApCliTab[MAX_APCLI_NUM];
    u8 ApCliNum, ApCliInfInit;
    // MbssIfInitDone: 1 if all BSSs have network devices. MbssNumOf5GProfile: number of BSSs in the 5 GHz profile when
    // the devices were created.
    u8 MbssIfInitDone, MbssNumOf5GProfile;
    u32 NoForwardingBTNBSSID; // 1: stations of different BSSs can't reach each other
    u32 AutoChannelMask;      // bit n: the channel of BSS n is still to be selected automatically
    // When the card starts, 1 means that the profile requests automatic channel selection. During a scan, 1 means that
    // the band's channel is selected from the results of this scan.
    u8 AutoChannelAtBootup;
    u32 AutoChannelAlg;
    u8 AutoChannelSkipListNum, AutoChannelSkipList[AUTO_CH_SKIP_NUM];
    // ACSCheckTime: seconds between two automatic channel selections; 0: no periodic selection. ACSCheckCount: seconds
    // counted since a selection was last due.
    u32 ACSCheckTime[HDEV_BAND_NUM], ACSCheckCount[HDEV_BAND_NUM];
    u8 ErpIeContent;
    // Time in ticks at which a neighbouring network with 802.11b devices was last received on 2.4 GHz. 0: never.
    u32 LegacyBssSeenTime;
    // Time in ticks at which a strong beacon of a non-HT network was last received on the band. 0: never.
    u32 NonHtBssSeenTime[HDEV_BAND_NUM];

    PMKID_CACHE_ENTRY PMKIDCache[MAX_PMKID_CACHE]; // shared by all BSSs
    // the index is the WCID that the station had when its request was refused
    ASSOC_COMEBACK AssocComeback[MAX_LEN_OF_MAC_TABLE];

    // TKIP countermeasures. Each TKIP MIC failure starts CMTimer, which runs for 60 s. If another failure follows while
    // CMTimer runs, CmAssocBlocked becomes 1: no station may join, and data frames from stations are dropped.
    // CmAssocBlocked becomes 0 when CMTimer expires or when a band stops.
    VSMP_TIMER CMTimer;
    u8 CMTimerRunning, CmAssocBlocked;
    u64 MicFailTime, PrevMicFailTime;

    u8 DtimCount, DtimPeriod;
    // Seconds of inactivity after which a station is removed. Each station copies this value when it joins, so the
    // command "IdleTimeout=" does not change the timeout of stations that are already associated.
    u32 StaIdleTimeout;
    u16 EntryLifeCheck;
    u16 PsQueueLifeTime; // packets for a sleeping station are dropped after this many seconds
    u8 RepeaterEnable, MACRepeaterOuiMode;
    u8 ReptCliCount; // number of repeater clients in use
    u8 ApCliUpCount; // number of connected client links and repeater clients
    // 1: the profile has a U-APSD setting for client links. 0: each client link uses the U-APSD setting of the first
    // BSS in its profile file
    u8 ApCliUapsdSet;
};

struct BCN_WATCH { // beacon watch of one band: checks that beacons are sent
    u32 MissCount; // number of checks in a row that found no sent beacon
    // Number of beacons sent in total, up to the last check, and up to the last time that "mibinfo" printed the
    // counters.
    u32 SentCount, SentCountAtCheck, SentCountAtPrint;
};

struct AccessPoint {
    AP_CFG ApCfg;
    BCN_WATCH BcnWatch[HDEV_BAND_NUM];
    GREENAP_CTRL GreenAp;
};

// Returns all configured BSSs of the card, whether their interfaces are up or down.
inline std::span<MBSS_ENTRY> bss_list(AccessPoint *card)
{
    AP_CFG &ap = card->ApCfg;
    return {ap.MBSSID, ap.BssidNum < MAX_MBSSID_NUM ? ap.BssidNum : MAX_MBSSID_NUM};
}

// Returns the BSS of an interface, or null if the interface is a client link.
inline MBSS_ENTRY *bss_of(const WDEV *wdev)
{
    return wdev->wdev_type == WDEV_TYPE_AP ? static_cast<MBSS_ENTRY *>(wdev->func_dev) : nullptr;
}
