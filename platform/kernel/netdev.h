// Network devices, the stack's side of them, wireless events and the memory of user processes.
#pragma once

#include "platform/kernel/packet.h"

struct iw_priv_args;
struct iw_statistics;
struct iwreq;
union iwreq_data;

namespace kern {

struct NetStats {
    u64 rx_packets, tx_packets, rx_bytes, tx_bytes, rx_errors, tx_errors, rx_dropped, tx_dropped, multicast, collisions;
    u64 rx_length_errors, rx_over_errors, rx_crc_errors, rx_frame_errors, rx_fifo_errors, rx_missed_errors;
    u64 tx_aborted_errors, tx_carrier_errors, tx_fifo_errors, tx_heartbeat_errors, tx_window_errors;
};

struct NetDeviceOps {
    int (*open)(NetDevice *);
    int (*stop)(NetDevice *);
    int (*start_xmit)(Packet *, NetDevice *); // bottom halves disabled, only while the queue runs
    int (*do_ioctl)(NetDevice *, iwreq *, int command);
    NetStats *(*get_stats)(NetDevice *);
    int (*validate_addr)(NetDevice *);
};

struct DriverInfo {
    char driver[32], version[32], fw_version[32], bus_info[32];
};
struct EthtoolOps {
    void (*get_drvinfo)(NetDevice *, DriverInfo *);
};

// Wireless extensions. The payloads and numbers are those of the machine's own <linux/wireless.h>.
struct WirelessInfo {
    u16 cmd, flags;
};
using WirelessHandler = int (*)(NetDevice *, WirelessInfo *, iwreq_data *, char *extra);
struct WirelessHandlers {
    const WirelessHandler *standard; // from SIOCSIWCOMMIT on
    u16 num_standard, num_private;
    const WirelessHandler *priv; // from SIOCIWFIRSTPRIV on
    const iw_priv_args *private_args;
    u16 num_private_args;
    iw_statistics *(*get_wireless_stats)(NetDevice *);
};

constexpr std::size_t IFNAMSIZ_ = 16;
constexpr u32 IFF_UP_ = 0x1;
constexpr u32 IFF_EBRIDGE_ = 0x2;       // NetDevice::priv_flags: a bridge
constexpr u32 IFF_BRIDGE_PORT_ = 0x200; // the same: a port of a bridge
constexpr u64 NETIF_F_HIGHDMA_ = 0x20;

// Created with the carrier on and the queue running: a driver turns both off before it registers.
struct NetDevice {
    char name[IFNAMSIZ_];
    int ifindex;
    u32 flags; // IFF_UP_: set after open returned 0, cleared after stop
    u32 priv_flags;
    u64 features;
    u64 base_addr;
    int irq;
    u32 mtu;
    u32 tx_queue_len;
    u8 dev_addr[6];
    u32 num_tx_queues;
    u32 queue_state; // bit 0: stopped by the driver
    u32 state;       // bit 0: started, bit 2: no carrier
    const NetDeviceOps *netdev_ops;
    const EthtoolOps *ethtool_ops;
    const WirelessHandlers *wireless_handlers;
    void *priv; // zeroed, as large as asked
};

NetDevice *netdev_alloc(std::size_t private_size);
void netdev_free(NetDevice *);           // not while registered
int netdev_register(NetDevice *);        // takes the network lock; keeps the name, refuses a duplicate
int netdev_register_locked(NetDevice *); // for those who hold it
void netdev_unregister(NetDevice *);     // stops an open device first, waits for references
void netdev_unregister_locked(NetDevice *);
NetDevice *netdev_get_by_name(const char *); // with a reference
void netdev_put(NetDevice *);
void netdev_close_locked(NetDevice *);
NetDevice *netdev_next(NetDevice *after); // all registered ones, null to start; network lock or bottom halves off

void carrier_on(NetDevice *);
void carrier_off(NetDevice *);
bool carrier_ok(const NetDevice *);
void queue_start(NetDevice *); // allows transmit, calls nothing
void queue_stop(NetDevice *);
void queue_wake(NetDevice *); // allows transmit and lets the stack go on, never inside this call
bool queue_stopped(const NetDevice *);

u16 eth_type_trans(Packet *, NetDevice *); // the protocol, network byte order; pulls the 14 bytes of the header
void netif_rx(Packet *);                   // only queues; the stack takes it later, outside any lock

bool module_get(); // a reference on the driver's module; refusable
void module_put();

void wireless_send_event(NetDevice *, u32 event, const iwreq_data *, const char *extra);

// The bytes that could not be copied. A destination's rest is zeroed by copy_from_user.
bool is_user_memory_accessible(const void *user, std::size_t length); // readable and writable by the caller
std::size_t copy_from_user(void *, const void *user, std::size_t length);
std::size_t copy_to_user(void *user, const void *, std::size_t length);
bool capable_net_admin(); // the calling process
} // namespace kern
