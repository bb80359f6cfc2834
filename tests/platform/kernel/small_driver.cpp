#include "tests/platform/kernel/small_driver.h"

#include "platform/kernel/log.h"
#include "platform/kernel/memory.h"
#include "platform/kernel/sched.h"

#include <cstring>
#include <gtest/gtest.h>
#include <linux/wireless.h>

using namespace kern;

SmallDriver small_driver;

static int open(NetDevice *dev)
{
    EXPECT_TRUE(rtnl_held());
    EXPECT_FALSE(dev->flags & IFF_UP_);
    small_driver.calls.push_back("open");
    if (small_driver.open_result)
        return small_driver.open_result;
    if (!module_get())
        return -1;
    carrier_on(dev);
    queue_wake(dev);
    return 0;
}

static int stop(NetDevice *dev)
{
    EXPECT_TRUE(rtnl_held());
    EXPECT_TRUE(dev->flags & IFF_UP_);
    small_driver.calls.push_back("stop");
    carrier_off(dev);
    queue_stop(dev);
    module_put();
    return 0;
}

static int transmit(Packet *p, NetDevice *dev)
{
    EXPECT_TRUE(in_interrupt());
    small_driver.sent.push_back(p->len);
    if (small_driver.sent.size() == small_driver.room)
        queue_stop(dev);
    packet_free(p);
    return 0;
}

static int do_ioctl(NetDevice *, iwreq *request, int command)
{
    small_driver.calls.push_back("ioctl");
    request->u.mode = u32(command);
    return 0;
}

static int handle_private_command(NetDevice *dev, WirelessInfo *info, iwreq_data *data, char *extra)
{
    EXPECT_TRUE(rtnl_held());
    // "data" is the second part of a whole iwreq, which begins with the device's name.
    EXPECT_STREQ(dev->name, reinterpret_cast<char *>(data) - IFNAMSIZ_);

    switch (info->cmd) {
    case SMALL_SET: {
        const std::string text(extra, strnlen(extra, data->data.length));
        small_driver.calls.push_back("set " + text);
        return text.ends_with("=bad") ? -T_EINVAL : 0;
    }
    case SMALL_SHOW: {
        EXPECT_EQ(reinterpret_cast<char *>(data), extra);
        char text[32] = {};
        if (small_driver.follows_user_pointers)
            text[0] = *static_cast<char *>(data->data.pointer);
        copy_from_user(text, data->data.pointer, std::min<u32>(data->data.length, sizeof text - 1));
        const Arg args[] = {text};
        log_write(1, 0, "%s: nothing to show\n", args);
        return 0;
    }
    case SMALL_STAT:
        std::memcpy(extra, "12345678", 8);
        data->data.length = 3004;
        return 0;
    default:
        return -T_EOPNOTSUPP;
    }
}

static int copy_protocol_name(NetDevice *, WirelessInfo *, iwreq_data *data, char *extra)
{
    EXPECT_EQ(nullptr, extra);
    std::strcpy(data->name, "small");
    return 0;
}

static int copy_network_ssid(NetDevice *, WirelessInfo *, iwreq_data *data, char *extra)
{
    std::strcpy(extra, "ql5290");
    data->essid.length = 6;
    return 0;
}

static iw_statistics *wireless_stats(NetDevice *)
{
    static iw_statistics stats;
    stats.qual.level = 200;
    return &stats;
}

static constexpr NetDeviceOps ops = {.open = open, .stop = stop, .start_xmit = transmit, .do_ioctl = do_ioctl};
static constexpr std::array<WirelessHandler, 0x1C> standard = [] {
    std::array<WirelessHandler, 0x1C> all{};
    all[SIOCGIWNAME - SIOCIWFIRST] = copy_protocol_name;
    all[SIOCGIWESSID - SIOCIWFIRST] = copy_network_ssid;
    return all;
}();
static constexpr WirelessHandler priv[] = {
    nullptr, nullptr, handle_private_command, handle_private_command, nullptr, handle_private_command};
static constexpr iw_priv_args rows[] = {
    {SMALL_SET, IW_PRIV_TYPE_CHAR | 16, 0, "set"},
    {SMALL_SHOW, IW_PRIV_TYPE_CHAR | 16, 0, "show"},
    {SMALL_STAT, IW_PRIV_TYPE_CHAR | 16, IW_PRIV_TYPE_CHAR | 8, "stat"},
};
static constexpr WirelessHandlers handlers = {.standard = standard.data(),
                                              .num_standard = standard.size(),
                                              .num_private = std::size(priv),
                                              .priv = priv,
                                              .private_args = rows,
                                              .num_private_args = std::size(rows),
                                              .get_wireless_stats = wireless_stats};

static int init()
{
    if (small_driver.init_result)
        return small_driver.init_result;
    small_driver = {}; // a test in the same process may have used the driver before
    NetDevice *dev = small_driver.dev = netdev_alloc(64);
    std::strcpy(dev->name, "vn0");
    std::memcpy(dev->dev_addr, "\x00\x0C\x43\x00\x00\x01", 6);
    dev->netdev_ops = &ops;
    dev->wireless_handlers = &handlers;
    carrier_off(dev);
    queue_stop(dev);
    return netdev_register(dev);
}

static void unregister_small_device()
{
    netdev_unregister(small_driver.dev);
    netdev_free(small_driver.dev);
    if (small_driver.leak)
        small_driver.leak = alloc(100);
}

const Module small_module = {.name = "small", .init = init, .exit = unregister_small_device};
