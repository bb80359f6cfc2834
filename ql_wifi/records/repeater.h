// Repeater clients. A repeater client represents one host behind the card: it joins the root access point as a further
// station. The client uses the host's own MAC address, or an address derived from it (MACRepeaterOuiMode).
#pragma once

#include "ql_wifi/records/apcli.h"

constexpr u32 MAX_REPT_CLI_NUM = 32;
constexpr u32 REPT_HASH_SIZE = 256; // number of chains in hash tables whose key is the XOR of an address's six bytes

enum : u8 { // REPT_CLI_ENTRY::ConnectState
    REPT_CONNECT_NONE = 0,
    REPT_CONNECTING = 1,
    REPT_CONNECTED = 2,
};

struct REPT_CLI_ENTRY : CLIENT_CONN {
    u8 Block;
    u8 CliInUse; // 1: the slot is in use
    u8 bEth;     // 1: the host is not a station of this card: it is connected by cable, or to another card
    u8 CliIdx, LinkIdx, BandIdx;
    u8 ConnectState;
    // 1: a request to remove the client is queued. The field stays 1 after the removal, until the slot gets a new
    // client.
    u8 RemovalQueued;
    u8 FakeMac[ADDR_LEN]; // MAC address of the client as a station of the root access point
    u8 RealMac[ADDR_LEN]; // MAC address of the host
    // MAC address from the client identifier of the host's last DHCP request. The driver replaces this address by
    // FakeMac in the request, and restores it in the server's reply. Zeros: none.
    u8 DhcpId[ADDR_LEN];
    WDEV *wdev; // the client link over which the repeater client joins
    VSMP_ADAPTER *pAd;
    REPT_CLI_ENTRY *pNext; // next client in the same chain of ReptCliHash
    u32 CliTriggerTime;    // tick at which the slot was allocated
    Completion Done;       // completed when the client was removed and its slot is free
};

struct REPT_MAP_ENTRY { // element of a ReptMapHash chain, which finds a client by RealMac
    REPT_CLI_ENTRY *pReptCliEntry;
    REPT_MAP_ENTRY *pNext;
};

struct REPT_IGNORE_ENTRY { // an address for which no repeater client is created
    u8 MacAddr[ADDR_LEN];
    u8 Idx, Valid;
    REPT_IGNORE_ENTRY *pNext;
};

// Assigns a client link to a BSS. Repeater clients for stations of this BSS join the root access point over this link.
// If several links lead to the same network, only one of them forwards group frames, and all clients use that link.
struct CLI_LINK_MAP {
    WDEV *pMbssWdev, *pCliWdev;
};

struct Repeater {
    // Protects the pools, hash tables, ignore table and CliLinkMap. Taken with the guard class BhLock. The transmit
    // path reads them without this lock, but with bottom halves disabled.
    SpinLock ReptLock;
    REPT_CLI_ENTRY *pRepeaterCliPool; // indexed by CliIdx; null while the repeater function is off
    REPT_MAP_ENTRY *pRepeaterCliMapPool;
    REPT_CLI_ENTRY *ReptCliHash[REPT_HASH_SIZE];
    REPT_MAP_ENTRY *ReptMapHash[REPT_HASH_SIZE];
    REPT_IGNORE_ENTRY ReptIgnore[MAX_REPT_CLI_NUM];
    REPT_IGNORE_ENTRY *ReptIgnoreHash[REPT_HASH_SIZE];
    u32 ReptIgnoreCount;
    CLI_LINK_MAP CliLinkMap[MAX_MBSSID_NUM];
    u8 ReptExiting;          // 1: the repeater function is being switched off, and no host gets a new client
    u8 BridgeAddr[ADDR_LEN]; // MAC address of the kernel's bridge device
    // Only one repeater client may announce that it is a beamformee. ClonedStaBfValid: 1 if a client has done so.
    // ClonedStaBfCliIdx: index of this client.
    u8 ClonedStaBfValid, ClonedStaBfCliIdx;
};
