// Network devices and the network stack's side of them. Received packets wait in a backlog, and packets to transmit
// wait while the driver's queue is stopped. A softirq of the stack processes both later. So a driver that passes up a
// packet or wakes its queue is never called back from inside that call.
#include "platform/kernel/netdev.h"
#include "platform/kernel/internal.h"

#include <cstring>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <utility>

namespace kern {
namespace {

constexpr u32 kStopped = 1;   // bit of NetDevice::queue_state: the driver has stopped the queue
constexpr u32 kStarted = 1;   // bit of NetDevice::state: the device is started
constexpr u32 kNoCarrier = 4; // bit of NetDevice::state: the device has no carrier
constexpr u32 kHeadroom = 64; // bytes in front of the frames that Kernel::send() builds

struct PacketQueue {
    Packet *first, *last;
    u32 count;

    void push(Packet *p)
    {
        p->next = nullptr;
        (first ? last->next : first) = p;
        last = p;
        count++;
    }
    Packet *pop()
    {
        Packet *p = first;
        if (p) {
            first = p->next;
            p->next = nullptr;
            count--;
        }
        return p;
    }
};

struct Interface : NetDevice {
    const void *origin; // function that allocated the device
    std::size_t private_size;
    u32 references;
    const void *reference_taken_by; // function that took the last reference
    bool registered;
    bool transmitting; // true: start_xmit() is running. The driver receives one packet at a time
    bool ours;         // true: created by Kernel::addDevice(), not by the driver
    PacketQueue waiting;
};

struct Traffic {
    u64 count = 0;
    std::vector<std::vector<u8>> frames;
};

struct Net {
    std::vector<Interface *> allocated, registered;
    PacketQueue backlog; // received packets that the stack has not processed yet
    bool resume_queue;   // true: a queue was woken, or a carrier came back, while packets were waiting
    int last_index;
    int module_references;
    const void *module_user; // function that took the last module reference
    std::map<std::string, Traffic, std::less<>> received;
} net;

Interface &interface_of(NetDevice *dev) { return *static_cast<Interface *>(dev); }

Interface *find_interface(std::string_view name)
{
    for (Interface *i : net.registered)
        if (name == i->name)
            return i;
    return nullptr;
}

void require_rtnl_lock(const char *what)
{
    if (!rtnl_held())
        panic("%s without the network lock", what);
}

void free_queued_packets(PacketQueue &queue)
{
    while (Packet *p = queue.pop())
        packet_free(p);
}

bool may_transmit(const Interface &i) { return (i.flags & IFF_UP_) && carrier_ok(&i) && !queue_stopped(&i); }

void transmit_queued_packets(Interface &i)
{
    if (i.transmitting)
        return;

    local_bh_disable();
    i.transmitting = true;
    while (i.waiting.count && may_transmit(i)) {
        if (const int result = i.netdev_ops->start_xmit(i.waiting.pop(), &i))
            panic("transmit of %s answered %d: a packet is always taken", i.name, result);
    }
    i.transmitting = false;
    local_bh_enable();
}

void request_queue_transmit(NetDevice *dev)
{
    if (interface_of(dev).waiting.count)
        net.resume_queue = true;
}

int open_net_device(Interface &i)
{
    require_rtnl_lock("opening a device");
    if (i.flags & IFF_UP_)
        return 0;

    const NetDeviceOps &ops = *i.netdev_ops;
    if (const int refused = ops.validate_addr ? ops.validate_addr(&i) : 0)
        return refused;

    i.state |= kStarted;
    if (const int failed = ops.open ? ops.open(&i) : 0) {
        i.state &= ~kStarted;
        return failed;
    }
    i.flags |= IFF_UP_;
    return 0;
}

void deliver_received_packet(Packet *p)
{
    Traffic &traffic = net.received[p->dev->name];
    traffic.count++;
    if (kernel().onReceive) {
        kernel().onReceive(p);
    } else {
        // eth_type_trans() has moved "data" behind the Ethernet header.
        const u32 header = std::min<u32>(ETH_HLEN, packet_headroom(p));
        traffic.frames.emplace_back(p->data - header, p->tail);
    }
    packet_consume(p);
}

} // namespace

// --- functions for drivers ----------------------------------------------------------------------------------

NetDevice *netdev_alloc(std::size_t private_size)
{
    might_sleep("netdev_alloc");
    if (detail::should_fail(&Faults::allocation, &Faults::allocations))
        return nullptr;

    auto *i = new Interface{};
    i->origin = __builtin_return_address(0);
    i->private_size = private_size;
    i->priv = ::operator new(private_size);
    std::memset(i->priv, 0, private_size);
    i->mtu = ETH_DATA_LEN;
    i->tx_queue_len = 1000;
    i->num_tx_queues = 1;
    net.allocated.push_back(i);
    return i;
}

void netdev_free(NetDevice *dev)
{
    if (std::find(net.allocated.begin(), net.allocated.end(), dev) == net.allocated.end())
        panic("netdev_free: %p is no device", static_cast<void *>(dev));
    Interface &i = interface_of(dev);
    if (i.registered)
        panic("netdev_free: %s is still registered", i.name);

    std::erase(net.allocated, &i);
    detail::check_freed_memory(i.priv, i.private_size);
    ::operator delete(i.priv);
    delete &i;
}

int netdev_register_locked(NetDevice *dev)
{
    require_rtnl_lock("netdev_register_locked");
    Interface &i = interface_of(dev);
    if (i.registered)
        panic("%s is registered twice", i.name);
    if (!i.name[0] || std::strchr(i.name, '/') || !i.netdev_ops)
        return -T_EINVAL;
    if (find_interface(i.name))
        return -T_EEXIST;
    if (kernel().faults.register_netdev)
        return -T_ENOMEM;

    i.ifindex = ++net.last_index;
    i.registered = true;
    net.registered.push_back(&i);
    net.received.erase(i.name);
    return 0;
}

int netdev_register(NetDevice *dev)
{
    rtnl_lock();
    const int result = netdev_register_locked(dev);
    rtnl_unlock();
    return result;
}

void netdev_close_locked(NetDevice *dev)
{
    require_rtnl_lock("netdev_close_locked");
    Interface &i = interface_of(dev);
    if (!(i.flags & IFF_UP_))
        return;

    i.state &= ~kStarted;
    free_queued_packets(i.waiting);
    if (i.netdev_ops->stop)
        i.netdev_ops->stop(&i);
    i.flags &= ~IFF_UP_;
    free_queued_packets(i.waiting);
}

void netdev_unregister_locked(NetDevice *dev)
{
    require_rtnl_lock("netdev_unregister_locked");
    Interface &i = interface_of(dev);
    if (!i.registered)
        panic("netdev_unregister: %s is not registered", i.name);

    netdev_close_locked(&i);
    std::erase(net.registered, &i);
    i.registered = false;

    PacketQueue others = {};
    while (Packet *p = net.backlog.pop())
        p->dev == &i ? packet_free(p) : others.push(p);
    net.backlog = others;

    for (int waited = 0; i.references; waited++) {
        if (waited == 600)
            panic("%s can't go: %u references are left, the last one taken by %s", i.name, i.references,
                  detail::format_symbol(i.reference_taken_by).c_str());
        msleep(100);
    }
}

void netdev_unregister(NetDevice *dev)
{
    rtnl_lock();
    netdev_unregister_locked(dev);
    rtnl_unlock();
}

NetDevice *netdev_get_by_name(const char *name)
{
    Interface *i = find_interface(name);
    if (i) {
        i->references++;
        i->reference_taken_by = __builtin_return_address(0);
    }
    return i;
}

void netdev_put(NetDevice *dev)
{
    if (interface_of(dev).references-- == 0)
        panic("netdev_put: nobody holds %s", dev->name);
}

NetDevice *netdev_next(NetDevice *after)
{
    if (!in_interrupt()) // with bottom halves disabled, no other thread runs that could unregister a device
        require_rtnl_lock("netdev_next");
    auto next = net.registered.begin();
    if (after)
        next = std::find(next, net.registered.end(), after) + 1;
    return next == net.registered.end() ? nullptr : *next;
}

void carrier_on(NetDevice *dev)
{
    dev->state &= ~kNoCarrier;
    request_queue_transmit(dev);
}
void carrier_off(NetDevice *dev) { dev->state |= kNoCarrier; }
bool carrier_ok(const NetDevice *dev) { return !(dev->state & kNoCarrier); }

void queue_start(NetDevice *dev) { dev->queue_state &= ~kStopped; }
void queue_stop(NetDevice *dev) { dev->queue_state |= kStopped; }
bool queue_stopped(const NetDevice *dev) { return dev->queue_state & kStopped; }
void queue_wake(NetDevice *dev)
{
    queue_start(dev);
    request_queue_transmit(dev);
}

u16 eth_type_trans(Packet *p, NetDevice *dev)
{
    const u8 *header = p->data;
    if (!packet_pull(p, ETH_HLEN))
        panic("eth_type: %u bytes hold no Ethernet header", p->len);

    p->dev = dev;
    if (std::memcmp(header, dev->dev_addr, ETH_ALEN) == 0)
        p->pkt_type = PACKET_HOST;
    else if (std::all_of(header, header + ETH_ALEN, [](u8 byte) { return byte == 0xFF; }))
        p->pkt_type = PACKET_BROADCAST;
    else
        p->pkt_type = header[0] & 1 ? PACKET_MULTICAST : PACKET_OTHERHOST;

    u16 type;
    std::memcpy(&type, header + 2 * ETH_ALEN, sizeof type);
    if (__builtin_bswap16(type) >= ETH_P_802_3_MIN)
        return type;
    const bool raw = p->len >= 2 && p->data[0] == 0xFF && p->data[1] == 0xFF;
    return __builtin_bswap16(raw ? ETH_P_802_3 : ETH_P_802_2);
}

void netif_rx(Packet *p)
{
    if (!p->dev)
        panic("netif_rx: a packet of no device");
    net.backlog.push(p);
}

bool module_get()
{
    if (kernel().faults.module_reference)
        return false;
    net.module_references++;
    net.module_user = __builtin_return_address(0);
    return true;
}

void module_put()
{
    if (net.module_references-- == 0)
        panic("module_put: nobody holds the module");
}

// --- functions for the board and the tests ------------------------------------------------------------------

int Kernel::ifUp(const std::string &name)
{
    if (!capable_net_admin())
        return -T_EPERM;
    rtnl_lock();
    Interface *i = find_interface(name);
    const int result = i ? open_net_device(*i) : -T_ENODEV;
    rtnl_unlock();
    return result;
}

int Kernel::ifDown(const std::string &name)
{
    if (!capable_net_admin())
        return -T_EPERM;
    rtnl_lock();
    Interface *i = find_interface(name);
    if (i)
        netdev_close_locked(i);
    rtnl_unlock();
    return i ? 0 : -T_ENODEV;
}

NetDevice *Kernel::device(const std::string &name) { return find_interface(name); }

NetDevice *Kernel::addDevice(const std::string &name)
{
    static constexpr NetDeviceOps ops = {
        .start_xmit =
            [](Packet *p, NetDevice *) {
                packet_consume(p);
                return 0;
            },
    };
    NetDevice *dev = netdev_alloc(0);
    if (!dev)
        return nullptr;
    interface_of(dev).ours = true;
    name.copy(dev->name, sizeof dev->name - 1);
    dev->netdev_ops = &ops;
    if (netdev_register(dev) == 0)
        return dev;
    netdev_free(dev);
    return nullptr;
}

bool Kernel::send(const std::string &device, Packet *p)
{
    Interface *i = find_interface(device);
    if (!i || !(i->flags & IFF_UP_) || !carrier_ok(i) || i->waiting.count >= i->tx_queue_len) {
        packet_free(p);
        return false;
    }
    p->dev = i;
    i->waiting.push(p);
    transmit_queued_packets(*i);
    return true;
}

bool Kernel::send(const std::string &device, std::span<const u8> frame)
{
    Packet *p = packet_alloc(kHeadroom + u32(frame.size()));
    if (!p)
        return false;
    packet_reserve(p, kHeadroom);
    std::copy(frame.begin(), frame.end(), packet_put(p, u32(frame.size())));
    if (frame.size() >= ETH_HLEN)
        std::memcpy(&p->protocol, &frame[2 * ETH_ALEN], sizeof p->protocol);
    return send(device, p);
}

std::vector<std::vector<u8>> Kernel::takeReceivedFrames(const std::string &device)
{
    const auto traffic = net.received.find(device);
    return traffic == net.received.end() ? std::vector<std::vector<u8>>{} : std::exchange(traffic->second.frames, {});
}

u64 Kernel::receivedCount(const std::string &device) const
{
    const auto traffic = net.received.find(device);
    return traffic == net.received.end() ? 0 : traffic->second.count;
}

namespace detail {

bool netdev_softirq_pending() { return net.backlog.count || net.resume_queue; }

void run_netdev_softirq()
{
    // Packets that arrive during this loop are delivered in the next pass.
    for (u32 left = net.backlog.count; left && net.backlog.count; left--)
        deliver_received_packet(net.backlog.pop());

    if (std::exchange(net.resume_queue, false))
        for (std::size_t i = 0; i < net.registered.size(); i++)
            transmit_queued_packets(*net.registered[i]);
}

void free_stack_packets_and_devices()
{
    free_queued_packets(net.backlog);
    for (std::size_t i = net.allocated.size(); i-- > 0;) {
        Interface *dev = net.allocated[i];
        if (!dev->ours)
            continue;
        netdev_unregister(dev);
        netdev_free(dev);
    }
}

static void count(Ledger &ledger)
{
    ledger.netdevs += std::size_t(
        std::count_if(net.allocated.begin(), net.allocated.end(), [](const Interface *i) { return !i->ours; }));
    ledger.module_refs += std::size_t(net.module_references);
}

static void describe(std::string &text)
{
    for (const Interface *i : net.allocated)
        if (!i->ours)
            text += std::string(i->registered ? "registered" : "unregistered") + " network device " + i->name +
                    ", allocated by " + format_symbol(i->origin) + "\n";
    if (net.module_references)
        text += std::to_string(net.module_references) + " references on the module, the last one taken by " +
                format_symbol(net.module_user) + "\n";
}

const Part netdev_part = {
    .boot = [](const Options &) { net = {}; }, .shutdown = [] { net = {}; }, .count = count, .describe = describe};

} // namespace detail

} // namespace kern
