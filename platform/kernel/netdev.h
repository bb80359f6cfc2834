// Network devices, packets for the network stack, kernel modules, wireless events, and access to the memory of user
// processes.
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
    int (*start_xmit)(Packet *, NetDevice *); // called with bottom halves disabled, and only while the queue is started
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

// Wireless extensions. Payloads and command numbers are those of the host machine's <linux/wireless.h>.
struct WirelessInfo {
    u16 cmd, flags;
};
using WirelessHandler = int (*)(NetDevice *, WirelessInfo *, iwreq_data *, char *extra);
struct WirelessHandlers {
    const WirelessHandler *standard; // index 0 handles SIOCSIWCOMMIT
    u16 num_standard, num_private;
    const WirelessHandler *priv; // index 0 handles SIOCIWFIRSTPRIV
    const iw_priv_args *private_args;
    u16 num_private_args;
    iw_statistics *(*get_wireless_stats)(NetDevice *);
};

constexpr std::size_t IFNAMSIZ_ = 16;
constexpr u32 IFF_UP_ = 0x1;
constexpr u32 IFF_EBRIDGE_ = 0x2;       // flag in NetDevice::priv_flags: the device is a bridge
constexpr u32 IFF_BRIDGE_PORT_ = 0x200; // flag in NetDevice::priv_flags: the device is a port of a bridge
constexpr u64 NETIF_F_HIGHDMA_ = 0x20;

// A network device. A new device has its carrier on and its queue started. The driver turns both off before it
// registers the device.
struct NetDevice {
    char name[IFNAMSIZ_];
    int ifindex;
    u32 flags; // IFF_UP_ is set after open() has returned 0, and cleared after stop()
    u32 priv_flags;
    u64 features;
    u64 base_addr;
    int irq;
    u32 mtu;
    u32 tx_queue_len;
    u8 dev_addr[6];
    u32 num_tx_queues;
    u32 queue_state; // bit 0: the driver has stopped the queue
    u32 state;       // bit 0: the device is started, bit 2: it has no carrier
    const NetDeviceOps *netdev_ops;
    const EthtoolOps *ethtool_ops;
    const WirelessHandlers *wireless_handlers;
    void *priv; // private data of the driver, zeroed; netdev_alloc() receives its size
};

NetDevice *netdev_alloc(std::size_t private_size);
void netdev_free(NetDevice *);           // panics if the device is still registered
int netdev_register(NetDevice *);        // takes the network lock. Returns -T_EEXIST if another device has the name
int netdev_register_locked(NetDevice *); // as netdev_register(), for callers that hold the network lock
void netdev_unregister(NetDevice *);     // closes an open device first, and waits until all references are released
void netdev_unregister_locked(NetDevice *);
NetDevice *netdev_get_by_name(const char *); // takes a reference, which netdev_put() releases
void netdev_put(NetDevice *);
void netdev_close_locked(NetDevice *);
// Returns the registered device that follows "after", or the first one if "after" is null. Returns null at the end of
// the list. The caller holds the network lock or has disabled bottom halves.
NetDevice *netdev_next(NetDevice *after);

void carrier_on(NetDevice *);
void carrier_off(NetDevice *);
bool carrier_ok(const NetDevice *);
void queue_start(NetDevice *); // allows the stack to transmit, but does not send the packets that wait
void queue_stop(NetDevice *);
// Allows the stack to transmit. Waiting packets follow later in a softirq, never inside this call.
void queue_wake(NetDevice *);
bool queue_stopped(const NetDevice *);

// Removes the 14-byte Ethernet header, and sets the packet's device and type. Returns the protocol in network byte
// order.
u16 eth_type_trans(Packet *, NetDevice *);
// Queues a received packet. The stack processes the packet later, in a softirq.
void netif_rx(Packet *);

// A kernel module: its name, and the functions that the kernel calls to load and unload it.
struct Module {
    const char *name;
    int (*init)();
    void (*exit)();
};
bool module_get(); // takes a reference on the driver's module. False: the kernel has refused the reference
void module_put();

void wireless_send_event(NetDevice *, u32 event, const iwreq_data *, const char *extra);

// is_user_memory_accessible() returns true if the process may read and write all of the bytes. The copy functions
// return the number of bytes that could not be copied. copy_from_user() fills the rest of its destination with zeros.
bool is_user_memory_accessible(const void *user, std::size_t length);
std::size_t copy_from_user(void *, const void *user, std::size_t length);
std::size_t copy_to_user(void *user, const void *, std::size_t length);
bool capable_net_admin(); // true: the calling process has the right to configure the network
} // namespace kern
