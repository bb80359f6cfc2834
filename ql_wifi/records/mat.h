// Address translation of the client links: which MAC address belongs to which IP address or PPPoE session.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 MAT_BUCKET_NUM = 64;
constexpr u32 MAT_DEFAULT_SLOT = MAT_BUCKET_NUM; // the entry for unknown addresses, with the broadcast address
constexpr u32 MAT_SLOT_NUM = MAT_BUCKET_NUM + 1;
constexpr u32 MAT_BUCKET_ENTRY_MAX = 64;

struct IPMAC_ENTRY {
    u32 ipAddr; // as it stands in the packet
    u8 macAddr[ADDR_LEN];
    u32 lastTime; // ticks
    IPMAC_ENTRY *next;
};

struct IPV6MAC_ENTRY {
    u8 ipv6Addr[16];
    u8 macAddr[ADDR_LEN];
    u32 lastTime;
    IPV6MAC_ENTRY *next;
};

constexpr u32 UID_LEN = 6;

struct UIDMAC_ENTRY {     // a host in the discovery stage of PPPoE
    u8 isSrv, uIDAddbyUs; // it is a server; the driver put the tag into its frames
    u8 uIDStr[UID_LEN];   // how its tag begins, and zeros
    u8 macAddr[ADDR_LEN];
    u32 lastTime;
    UIDMAC_ENTRY *next;
};

struct SESMAC_ENTRY { // a session of PPPoE
    u16 sesID;
    u8 outMac[ADDR_LEN], inMac[ADDR_LEN]; // beyond the root access point, and on our side
    u32 lastTime;
    SESMAC_ENTRY *next;
};

template <class Entry>
struct MAT_TABLE {
    u8 valid;
    Entry *slot[MAT_SLOT_NUM];
    Entry *last;             // learned or confirmed last. It is tried first: a burst comes from one host
    u8 group_addr[ADDR_LEN]; // MAC address of the IP group that was looked up last
};

enum : u32 { MAT_ENGINE_STAT_INITED = 1, MAT_ENGINE_STAT_EXITED = 2 };

struct MAT_CFG {
    u32 status;
    MAT_TABLE<IPMAC_ENTRY> *IPMacTable;
    MAT_TABLE<IPV6MAC_ENTRY> *IPv6MacTable;
    MAT_TABLE<SESMAC_ENTRY> *SesMacTable;
    MAT_TABLE<UIDMAC_ENTRY> *UidMacTable;
    VSMP_ADAPTER *pPriv;
};

struct AddressTranslation {
    MAT_CFG MatCfg;
};
