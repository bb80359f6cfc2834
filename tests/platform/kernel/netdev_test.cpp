#include "platform/kernel/sched.h"
#include "tests/platform/kernel/small_driver.h"

#include <cstring>
#include <gtest/gtest.h>
#include <linux/wireless.h>

using namespace kern;
using Calls = std::vector<std::string>;
using Frame = std::vector<u8>;

static Frame frame(std::size_t size, u8 type = 8)
{
    Frame bytes(size, 0x55);
    bytes[12] = type;
    bytes[13] = 0;
    return bytes;
}

TEST(NetDevice, IfUpCallsOpenAndIfDownCallsStop)
{
    Kernel kernel;
    SmallDriver &driver = small_driver;
    ASSERT_EQ(0, kernel.loadModule(small_module));
    EXPECT_EQ(driver.dev, kernel.device("vn0"));

    driver.open_result = -5;
    EXPECT_EQ(-5, kernel.ifUp("vn0"));
    kernel.ifDown("vn0");
    EXPECT_EQ(Calls{"open"}, std::exchange(driver.calls, {})) << "no stop after a failed open";

    driver.open_result = 0;
    kernel.faults.module_reference = true;
    EXPECT_EQ(-1, kernel.ifUp("vn0"));
    kernel.faults.module_reference = false;
    EXPECT_EQ(0, kernel.ifUp("vn0"));
    EXPECT_EQ(0, kernel.ifUp("vn0"));
    EXPECT_EQ(-T_EBUSY, kernel.unloadModule());
    EXPECT_EQ(0, kernel.ifDown("vn0"));
    EXPECT_EQ((Calls{"open", "open", "stop"}), driver.calls);

    EXPECT_EQ(-T_ENODEV, kernel.ifUp("vn1"));
    kernel.runAsUser(false, [&] { EXPECT_EQ(-T_EPERM, kernel.ifUp("vn0")); });
    EXPECT_EQ(0, kernel.unloadModule());
    EXPECT_EQ(nullptr, kernel.device("vn0"));
}

TEST(NetDevice, DuplicateNameIsRefusedAndUnregisterWaitsForReferences)
{
    Kernel kernel;
    ASSERT_TRUE(kernel.addDevice("br0"));
    kernel.loadModule(small_module);

    NetDevice *second = netdev_alloc(16);
    EXPECT_TRUE(carrier_ok(second));
    EXPECT_FALSE(queue_stopped(second));
    second->netdev_ops = small_driver.dev->netdev_ops;
    strcpy(second->name, "vn0");
    EXPECT_EQ(-T_EEXIST, netdev_register(second));
    strcpy(second->name, "vn1");
    kernel.faults.register_netdev = true;
    EXPECT_EQ(-T_ENOMEM, netdev_register(second));
    kernel.faults.register_netdev = false;
    EXPECT_EQ(0, netdev_register(second));

    EXPECT_EQ(second, netdev_get_by_name("vn1"));
    const auto release_later = [](void *dev) {
        msleep(300);
        netdev_put(static_cast<NetDevice *>(dev));
        return 0;
    };
    Thread *holder = thread_run(release_later, second, "holder");
    kernel.ifUp("vn1");
    const u64 start = now_us();
    netdev_unregister(second);
    EXPECT_GE(now_us(), start + 300'000);
    EXPECT_EQ((Calls{"open", "stop"}), small_driver.calls) << "an open device is stopped first";
    thread_stop(holder);
    netdev_free(second);

    rtnl_lock();
    NetDevice *first = netdev_next(nullptr);
    EXPECT_STREQ("br0", first->name);
    EXPECT_EQ(small_driver.dev, netdev_next(first));
    EXPECT_EQ(nullptr, netdev_next(small_driver.dev));
    rtnl_unlock();

    local_bh_disable(); // code with disabled bottom halves can't wait for the network lock
    EXPECT_EQ(small_driver.dev, netdev_next(netdev_next(nullptr)));
    local_bh_enable();
}

TEST(NetDevice, FramesWaitWhileTheQueueIsStopped)
{
    Kernel kernel;
    SmallDriver &driver = small_driver;
    kernel.loadModule(small_module);
    EXPECT_FALSE(kernel.send("vn0", frame(60)));
    kernel.ifUp("vn0");

    driver.room = 2;
    driver.dev->tx_queue_len = 3;
    for (std::size_t size : {60, 61, 62, 63, 64})
        EXPECT_TRUE(kernel.send("vn0", frame(size)));
    EXPECT_FALSE(kernel.send("vn0", frame(65)));
    EXPECT_EQ((std::vector<std::size_t>{60, 61}), driver.sent);

    SpinLock lock{};
    spin_lock_bh(lock);
    queue_wake(driver.dev);
    EXPECT_EQ(2u, driver.sent.size()) << "transmit was called inside the wake-up";
    spin_unlock_bh(lock);
    kernel.run(1000);
    EXPECT_EQ((std::vector<std::size_t>{60, 61, 62, 63, 64}), driver.sent);

    queue_stop(driver.dev);
    kernel.send("vn0", frame(66));
    kernel.ifDown("vn0");
    EXPECT_EQ(0u, kernel.ledger().packets);
}

static void receive(NetDevice *dev, const Frame &bytes)
{
    Packet *p = packet_alloc(u32(bytes.size()) + 32);
    packet_reserve(p, 32);
    std::copy(bytes.begin(), bytes.end(), packet_put(p, u32(bytes.size())));
    p->protocol = eth_type_trans(p, dev);
    netif_rx(p);
}

TEST(NetDevice, ReceivedPacketIsDeliveredAfterSpinUnlockBh)
{
    Kernel kernel;
    kernel.loadModule(small_module);
    NetDevice *dev = small_driver.dev;

    SpinLock lock{};
    spin_lock_bh(lock);
    receive(dev, frame(100));
    EXPECT_EQ(0u, kernel.receivedCount("vn0"));
    spin_unlock_bh(lock);
    kernel.run(1000);
    EXPECT_EQ(1u, kernel.receivedCount("vn0"));
    EXPECT_EQ((std::vector<Frame>{frame(100)}), kernel.takeReceivedFrames("vn0"));
    EXPECT_TRUE(kernel.takeReceivedFrames("vn0").empty());

    // A type field below 0x600 contains the length of an 802.3 frame, not a protocol.
    Frame bytes = frame(60, 0);
    memcpy(&bytes[0], dev->dev_addr, 6);
    u16 protocol = 0;
    int type = -1;
    kernel.onReceive = [&](Packet *p) { protocol = p->protocol, type = p->pkt_type; };
    receive(dev, bytes);
    kernel.run(1000);
    EXPECT_EQ(0x0400, protocol);
    EXPECT_EQ(0, type);

    spin_lock_bh(lock);
    receive(dev, frame(100));
    spin_unlock_bh(lock);
    EXPECT_EQ(0, kernel.unloadModule()) << "a packet of a device that goes must go with it";
}

// --- user processes -----------------------------------------------------------------------------------------

TEST(Wireless, IoctlPayloadIsCopiedAndItsLengthChecked)
{
    Kernel kernel;
    kernel.loadModule(small_module);
    small_driver.calls.clear();
    u8 *user = kernel.mapUserMemory(64, 64, 64);
    const auto call = [&](int command, void *pointer, u16 length, iwreq *answer = nullptr) {
        iwreq request = {};
        request.u.data = {.pointer = pointer, .length = length};
        const int result = kernel.ioctl("vn0", command, request);
        if (answer)
            *answer = request;
        return result;
    };

    iwreq answer;
    EXPECT_EQ(0, call(SIOCGIWNAME, nullptr, 0, &answer));
    EXPECT_STREQ("small", answer.u.name);
    EXPECT_EQ(0, call(SIOCGIWESSID, user, 33, &answer));
    EXPECT_EQ(6, answer.u.essid.length);
    EXPECT_STREQ("ql5290", reinterpret_cast<char *>(user));
    EXPECT_EQ(-T_E2BIG, call(SIOCGIWESSID, user, 5));

    strcpy(reinterpret_cast<char *>(user), "Channel=36");
    EXPECT_EQ(0, call(SMALL_SET, user, 11));
    EXPECT_EQ(-T_E2BIG, call(SMALL_SET, user, 17));
    EXPECT_EQ(-T_EFAULT, call(SMALL_SET, user + 60, 11));
    EXPECT_EQ(-T_EFAULT, call(SMALL_SET, nullptr, 11));
    EXPECT_EQ(0, call(SMALL_STAT, user, 64)) << "the handler left more than its row allows";
    EXPECT_EQ("1234567836", std::string(reinterpret_cast<char *>(user)));

    EXPECT_EQ(0, call(SMALL_WITHOUT_HANDLER, nullptr, 0, &answer));
    EXPECT_EQ(u32(SMALL_WITHOUT_HANDLER), answer.u.mode);
    EXPECT_EQ(0, call(0x8927, nullptr, 0));
    EXPECT_EQ((Calls{"set Channel=36", "ioctl", "ioctl"}), small_driver.calls);

    kernel.runAsUser(false, [&] {
        EXPECT_EQ(-T_EPERM, call(SMALL_SET, user, 11));
        EXPECT_EQ(0, call(SMALL_STAT, user, 64));
    });

    EXPECT_EQ(-T_E2BIG, call(SIOCGIWPRIV, user, 2));
    u8 *table = kernel.mapUserMemory(3 * sizeof(iw_priv_args), 0, 3 * sizeof(iw_priv_args));
    EXPECT_EQ(0, call(SIOCGIWPRIV, table, 3, &answer));
    EXPECT_EQ(3, answer.u.data.length);
    EXPECT_STREQ("show", reinterpret_cast<iw_priv_args *>(table)[1].name);
    EXPECT_EQ(0, call(SIOCGIWSTATS, table, sizeof(iw_statistics)));
    EXPECT_EQ(200, reinterpret_cast<iw_statistics *>(table)->qual.level);

    small_driver.follows_user_pointers = true;
    EXPECT_DEATH(call(SMALL_SHOW, user, 11), "use-after-poison");
}

TEST(Wireless, SentEventsAreRecordedWithTheirPayload)
{
    Kernel kernel;
    NetDevice *dev = kernel.addDevice("vn0");
    iwreq_data data = {};
    data.data.length = 5;
    wireless_send_event(dev, IWEVCUSTOM, &data, "hello, not this");
    data.data.length = 257;
    wireless_send_event(dev, IWEVCUSTOM, &data, std::string(257, 'x').c_str());
    memcpy(data.ap_addr.sa_data, "\1\2\3\4\5\6", 6);
    wireless_send_event(dev, IWEVEXPIRED, &data, nullptr);

    ASSERT_EQ(2u, kernel.events.size());
    EXPECT_EQ("vn0", kernel.events[0].device);
    EXPECT_EQ(u32(IWEVCUSTOM), kernel.events[0].code);
    EXPECT_EQ("hello", kernel.events[0].payload);
    EXPECT_EQ(Frame({1, 2, 3, 4, 5, 6}), Frame(&kernel.events[1].record[2], &kernel.events[1].record[8]));
}

TEST(UserMemory, OnlyMappedBytesAreCopied)
{
    Kernel kernel;
    u8 *user = kernel.mapUserMemory(16, 12, 8);
    memset(user, 7, 16);
    u8 bytes[16];

    EXPECT_EQ(0u, copy_from_user(bytes, user, 12));
    EXPECT_EQ(4u, copy_from_user(bytes, user, 16));
    EXPECT_EQ(7, bytes[11]);
    EXPECT_EQ(0, bytes[12]);
    EXPECT_EQ(8u, copy_to_user(user, bytes, 16));
    EXPECT_EQ(2u, copy_to_user(user + 6, bytes, 4));
    EXPECT_TRUE(is_user_memory_accessible(user, 8));
    EXPECT_FALSE(is_user_memory_accessible(user, 9));
    EXPECT_EQ(4u, copy_from_user(bytes, bytes, 4)) << "memory of the kernel";
    EXPECT_EQ(4u, copy_to_user(nullptr, bytes, 4));
    kernel.unmapUserMemory(user);
    EXPECT_FALSE(is_user_memory_accessible(user, 1));
}

// --- the module ---------------------------------------------------------------------------------------------

TEST(ModuleUnload, RemovesDevicesAndReportsLeaks)
{
    for (int board = 0; board < 3; board++) {
        Kernel kernel;
        EXPECT_EQ(0, kernel.loadModule(small_module));
        EXPECT_EQ(-T_EEXIST, kernel.loadModule(small_module));
        EXPECT_EQ(0, kernel.unloadModule());
        EXPECT_EQ(-T_ENOENT, kernel.unloadModule());
        small_driver.init_result = -T_ENOMEM;
        EXPECT_EQ(-T_ENOMEM, kernel.loadModule(small_module));
        small_driver.init_result = 0;
        kernel.loadModule(small_module);
        kernel.ifUp("vn0"); // the kernel's destructor closes the device and removes the module
    }

    const auto leave_memory_behind = [] {
        Kernel kernel;
        kernel.loadModule(small_module);
        small_driver.leak = &small_driver;
        kernel.unloadModule();
    };
    EXPECT_DEATH(leave_memory_behind(), "memory blocks: 0 before, 1 now");
    const auto forget_a_device = [] {
        Kernel kernel;
        netdev_alloc(0);
    };
    EXPECT_DEATH(forget_a_device(), "network devices: 1\nunregistered network device");
}
