// Tables of the MAC address translation for client links. They map IP addresses, PPPoE tags and PPPoE sessions to the
// MAC addresses of hosts.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 MAT_BUCKET_NUM = 64;
// Slot of the entry for unknown IP addresses. This entry contains the broadcast address as its MAC address.
constexpr u32 MAT_DEFAULT_SLOT = MAT_BUCKET_NUM;
constexpr u32 MAT_SLOT_NUM = MAT_BUCKET_NUM + 1;
constexpr u32 MAT_BUCKET_ENTRY_MAX = 64;

struct IPMAC_ENTRY {
    u32 ipAddr; // network byte order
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

// A host in the discovery stage of PPPoE. The host is identified by the Host-Uniq or AC-Cookie tag of its frames.
struct UIDMAC_ENTRY {
    // isSrv: the host is a PPPoE server. uIDAddbyUs: the driver has added the Host-Uniq or AC-Cookie tag, because the
    // host's frame had none.
    u8 isSrv, uIDAddbyUs;
    u8 uIDStr[UID_LEN]; // first bytes of the Host-Uniq or AC-Cookie value, padded with zeros
    u8 macAddr[ADDR_LEN];
    u32 lastTime;
    UIDMAC_ENTRY *next;
};

// PPPoE session between a host behind the client link and a peer behind the root access point.
struct SESMAC_ENTRY {
    u16 sesID;
    // outMac: the peer behind the root access point. inMac: the host behind the client link.
    u8 outMac[ADDR_LEN], inMac[ADDR_LEN];
    u32 lastTime;
    SESMAC_ENTRY *next;
};

template <class Entry>
struct MAT_TABLE {
    u8 valid;
    Entry *slot[MAT_SLOT_NUM];
    // Entry that mat_find_or_add_entry() has returned last. The next call compares this entry first, because frames
    // often come in bursts from one host.
    Entry *last;
    u8 group_addr[ADDR_LEN]; // MAC address of the IPv4 or IPv6 group that was looked up last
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
