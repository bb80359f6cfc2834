// The driver's data of a network device, and the requests between the OS layer and the core.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
namespace kern {
struct PciDev;
}

enum : u16 { IOCTL_IF_TYPE_MAIN = 0x100, IOCTL_IF_TYPE_MBSS = 0x200, IOCTL_IF_TYPE_APCLI = 0x400 };

struct NET_DEV_PRIV { // the private area of each of the driver's devices
    VSMP_ADAPTER *pAd;
    WDEV *wdev;
    u16 priv_flags; // IOCTL_IF_TYPE_*; cleared when the adapter is set
    u8 sniffer_mode;
};

struct NET_DEV_HOOK { // filled by the code that creates a device
    int (*open)(NetDevice *);
    int (*stop)(NetDevice *);
    int (*xmit)(NDIS_PACKET *, NetDevice *);
    int (*ioctl)(NetDevice *, iwreq *, int cmd);
    kern::NetStats *(*get_stats)(NetDevice *);
    const kern::WirelessHandlers *iw_handler;
    u16 priv_flags;
    u8 dev_addr[ADDR_LEN];
    u8 lock_held; // the caller holds the network lock already
};

struct VIRTUAL_INF_HOOK {
    int (*open)(NetDevice *main_dev);  // first open
    int (*close)(NetDevice *main_dev); // last close
    int (*up)(NetDevice *);
    int (*down)(NetDevice *);
    NetDevice *net_dev;
};

struct PCIE_INIT_REQ {
    kern::PciDev *pci_dev;
    u32 device_id_offset, subvendor_offset, subsystem_offset;
    u8 result; // 1: recognised and configured
};

struct INF_STATS_REQ {
    NetDevice *net_dev;
    kern::NetStats *pStats;
    u32 rx_packets, tx_packets, rx_bytes, tx_bytes, rx_errors, tx_errors, multicast, collisions;
    u32 rx_over_errors, spare, rx_frame_errors, rx_fifo_errors;
};

struct WIRELESS_STATS_REQ {
    u32 priv_flags;
    const u8 *dev_addr;
    iw_statistics *pStats;
    u8 qual, level, noise;
};

struct IOCTL_REQ_DATA { // one ioctl's buffer: user memory
    void *pointer;
    u16 length; // what the caller declared; a handler that answers sets it to what it wrote
    // Bytes for the answer, by the request's number: in "length" tools declare the length of their argument.
    u16 room;
};

struct IOCTL_TARGET_QUERY {
    NetDevice *net_dev;
    WDEV *wdev;
    u32 priv_flags;
    void *pData;
    u32 command; // always the private "set"
    NetDevice *if_dev;
    u32 index;  // out
    s32 status; // out
};
