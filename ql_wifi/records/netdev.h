// Private data of the driver's network devices, and the arguments of requests from entry/.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
namespace kern {
struct PciDev;
}

enum : u16 { IOCTL_IF_TYPE_MAIN = 0x100, IOCTL_IF_TYPE_MBSS = 0x200, IOCTL_IF_TYPE_APCLI = 0x400 };

struct NET_DEV_PRIV { // private data of each network device of the driver
    VSMP_ADAPTER *pAd;
    WDEV *wdev;
    u16 priv_flags; // IOCTL_IF_TYPE_*. VsmpOsSetNetDevPriv() clears the flags
    u8 sniffer_mode;
};

struct NET_DEV_HOOK { // callbacks and address of a new network device, for VsmpOSNetDevAttach()
    int (*open)(NetDevice *);
    int (*stop)(NetDevice *);
    int (*xmit)(NDIS_PACKET *, NetDevice *);
    int (*ioctl)(NetDevice *, iwreq *, int cmd);
    kern::NetStats *(*get_stats)(NetDevice *);
    const kern::WirelessHandlers *iw_handler;
    u16 priv_flags;
    u8 dev_addr[ADDR_LEN];
    u8 lock_held; // 1: the caller already holds the network lock
};

struct VIRTUAL_INF_HOOK {
    Status (*open)(NetDevice *main_dev); // opens the card, when its first network device comes up
    void (*close)(NetDevice *main_dev);  // closes the card, when its last network device goes down
    void (*up)(NetDevice *);
    void (*down)(NetDevice *);
    NetDevice *net_dev;
};

struct PCIE_INIT_REQ {
    kern::PciDev *pci_dev;
    u32 device_id_offset, subvendor_offset, subsystem_offset;
    u8 result; // 1: the card was recognised and configured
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

struct IOCTL_REQ_DATA { // user-space buffer of an ioctl
    void *pointer;
    // length of the buffer in bytes, as the caller declares it. A handler that returns data sets this field to the
    // number of bytes written
    u16 length;
    // Space for the answer, in bytes. For some ioctls, this is more than `length`, because tools declare only the
    // length of their argument.
    u16 room;
};

struct IOCTL_TARGET_QUERY {
    NetDevice *net_dev;
    WDEV *wdev;
    u32 priv_flags;
    void *pData;
    u32 command; // always IWPRIV_SET
    NetDevice *if_dev;
    u32 index;  // result: index of the BSS or client link
    s32 status; // result: 0 or a negative error number
};
