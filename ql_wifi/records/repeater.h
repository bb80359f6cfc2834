// Repeater clients: each joins the root access point in the name of one host, under an address of its own.
#pragma once

#include "ql_wifi/records/apcli.h"

constexpr u32 MAX_REPT_CLI_NUM = 32;
constexpr u32 REPT_HASH_SIZE = 256; // by the XOR of the six bytes

enum : u8 { // ConnectState
    REPT_CONNECT_NONE = 0,
    REPT_CONNECTING = 1,
    REPT_CONNECTED = 2,
};

struct REPT_CLI_ENTRY : CLIENT_CONN {
    u8 Block;
    u8 CliInUse; // allocated
    u8 bEth;     // 1: the host is on the wire, and no station of our BSSs
    u8 CliIdx, LinkIdx, BandIdx;
    u8 ConnectState;
    u8 RemovalQueued;     // its removal is queued. A new client begins with 0
    u8 FakeMac[ADDR_LEN]; // its address toward the root access point
    u8 RealMac[ADDR_LEN]; // the host's own address
    // The address that the host gives as its DHCP client identifier. FakeMac replaces it on the way up.
    u8 DhcpId[ADDR_LEN];
    WDEV *wdev; // the link over which it joins
    VSMP_ADAPTER *pAd;
    REPT_CLI_ENTRY *pNext; // same bucket, by FakeMac
    u32 CliTriggerTime;    // ticks: when it was made
    Completion Done;       // signalled when the client is gone
};

struct REPT_MAP_ENTRY { // the chain by RealMac
    REPT_CLI_ENTRY *pReptCliEntry;
    REPT_MAP_ENTRY *pNext;
};

struct REPT_IGNORE_ENTRY { // a host that never gets a repeater client
    u8 MacAddr[ADDR_LEN];
    u8 Idx, Valid;
    REPT_IGNORE_ENTRY *pNext;
};

struct CLI_LINK_MAP { // the link that takes a BSS's traffic up
    WDEV *pMbssWdev, *pCliWdev;
};

struct HOST_BEHIND_ROOT_AP { // a host behind the root access point that a link heard while two links were up
    u8 Addr[ADDR_LEN];
    u32 At; // ticks
};

struct Repeater {
    SpinLock ReptLock;                // bottom halves: all of this
    REPT_CLI_ENTRY *pRepeaterCliPool; // by client index; null while there is no repeater
    REPT_MAP_ENTRY *pRepeaterCliMapPool;
    REPT_CLI_ENTRY *ReptCliHash[REPT_HASH_SIZE];
    REPT_MAP_ENTRY *ReptMapHash[REPT_HASH_SIZE];
    REPT_IGNORE_ENTRY ReptIgnore[MAX_REPT_CLI_NUM];
    REPT_IGNORE_ENTRY *ReptIgnoreHash[REPT_HASH_SIZE];
    u32 ReptIgnoreCount;
    CLI_LINK_MAP CliLinkMap[MAX_MBSSID_NUM];
    u8 ReptExiting;                            // the function is being switched off: no new clients
    u32 ReptScanTime[MAX_APCLI_NUM];           // ticks: the last scan for the network of a lost link
    HOST_BEHIND_ROOT_AP HostsBehindRootAp[64]; // in the first card's record, for all cards
    u8 BridgeAddr[ADDR_LEN];                   // of the bridge that the links belong to
    u8 ClonedStaBfValid, ClonedStaBfCliIdx;    // the repeater client that gets beamforming in its station's place
};
