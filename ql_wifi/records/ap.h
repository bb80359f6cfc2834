// The access point's BSSs and the links that it has as a client.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/wdev.h"
#include "ql_wifi/records/wsc.h"

constexpr u32 ACL_ENTRY_MAX = 128;

struct ACCESS_CONTROL_LIST {
    u32 Policy; // 0 off, 1 only these, 2 all but these
    u32 Num;
    u8 Entry[ACL_ENTRY_MAX][ADDR_LEN];
};

struct NET_COUNTERS { // as the statistics callback reports them
    u32 RxCount, TxCount, ReceivedByteCount, TransmittedByteCount, RxErrorCount, TxErrorCount, mcPktsRx;
};

struct MBSS_ENTRY { // the interface comes first: a pointer to one is a pointer to the other
    WDEV wdev;
    u32 mbss_idx;
    char Ssid[SSID_LEN_MAX + 1];
    u8 SsidLen;
    u8 HideSSID;
    u16 CapabilityInfo;
    ACCESS_CONTROL_LIST AccessControlList;
    WSC_CTRL WscControl;
    u16 VLAN_VID, VLAN_Priority;
    u16 StationKeepAliveTime;
    s8 RssiLowForStaKickOut, AssocReqRssiThres;
    u8 TimBitmap[16]; // bit 0: buffered group traffic
    u16 MaxStaNum, StaCount;
    u32 PMKCachePeriod; // ticks
    NET_COUNTERS counters;
    u8 SecRandom[192], SecRandomTail[16];
};

struct APCLI_ENTRY {
    WDEV wdev;
    u8 DevCreated, Enable, bValid;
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
    EDCA_SET Edca; // of the root access point
    u8 UapsdCapable;
    NET_COUNTERS counters;
};

struct GREENAP_CTRL { // fewer receive chains while no station needs more
    u8 greenap_cap, greenap_allow;
    u32 suspend; // reasons, one bit each
    SpinLock lock;
};

enum : u8 { ZERO_WAIT_CAC = 2 }; // ZeroWaitState: the check is running

struct BGND_SCAN_CTRL {
    u8 DfsZeroWaitSupport; // radar checks run beside the traffic
    u8 ZeroWaitCh;         // the channel whose check does
    u8 ZeroWaitState;      // ZERO_WAIT_*
};

enum : u8 { RD_NORMAL_MODE = 0, RD_SWITCHING_MODE = 1, RD_SILENCE_MODE = 2 }; // RDMode

struct DOT11_H {          // radar and the way out of its channel
    u8 CSCount, CSPeriod; // beacons that announced a switch, and how many are to
    u8 RDMode;            // RD_*
    u32 CsaAnnounceNum;   // announcements counted, over all BSSs
};

struct AP_CFG {
    u8 BssidNum;
    MBSS_ENTRY MBSSID[MAX_MBSSID_NUM];
    APCLI_ENTRY ApCliTab[MAX_APCLI_NUM];
    u8 ApCliNum, ApCliInfInit;
    u8 MbssIfInitDone;
    u8 AutoChannelAtBootup;
    u32 AutoChannelAlg;
    u8 ErpIeContent;
    u8 DtimCount, DtimPeriod;
    u32 StaIdleTimeout;
    u16 EntryLifeCheck;
    u8 RepeaterEnable;
};

struct AccessPoint {
    AP_CFG ApCfg;
    GREENAP_CTRL GreenAp;
    BGND_SCAN_CTRL BgndScanCtrl;
    DOT11_H Dot11_H;
};
