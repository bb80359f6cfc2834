// Tests of the driver on a whole board: cards are plugged in and removed, interfaces go up and down, and packets take
// the fast or the slow transmit path. The driver must free everything.
#include "board/board.h"

#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"
#include "ql_wifi/embedded/common/interfaces/net_device.h"
#include "ql_wifi/entry/netdev.h"
#include "ql_wifi/entry/pci.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"

#include "platform/chip/firmware.h"
#include "tests/fixtures/station.h"

#include <gtest/gtest.h>

using kern::Ledger;

static VSMP_ADAPTER *adapter_of(Board &board) { return VsmpOsGetNetDevPriv(board.kernel.device("vn0")); }

TEST(CardProbe, FourthCardIsRefused)
{
    const Ledger with_three = Board({.cards = 3}).kernel.ledger();

    Board board({.cards = 4});
    for (const char *name : {"vn0", "vni0", "vne0"})
        EXPECT_TRUE(board.kernel.device(name)) << name;
    EXPECT_TRUE(board.kernel.logged("adapt_list assign error"));
    EXPECT_EQ(with_three, board.kernel.ledger()) << board.kernel.describe(with_three);

    EXPECT_EQ(0, board.kernel.unloadModule());
    EXPECT_EQ(Ledger{}, board.kernel.ledger()) << board.kernel.describe({});
}

TEST(CardProbe, FailedProbeFreesItsMemory)
{
    Board board({.load_driver = false});
    kern::Faults &faults = board.kernel.faults;
    const auto probe = [&](const std::string &what) {
        board.kernel.loadModule(ql5290_module);
        const bool served = board.kernel.device("vn0");
        const Ledger left = served ? Ledger{} : board.kernel.ledger();
        EXPECT_EQ(Ledger{}, left) << what << '\n' << board.kernel.describe({});
        board.kernel.unloadModule();
        return served;
    };
    EXPECT_TRUE(probe("nothing fails"));
    const u64 allocations = faults.allocations;

    for (bool kern::Faults::*fault : {&kern::Faults::dma_mask, &kern::Faults::register_netdev}) {
        faults = {};
        faults.*fault = true;
        EXPECT_FALSE(probe("a refusal of the kernel"));
    }
    for (u64 n = 1; n <= allocations; n++) {
        faults = {};
        faults.allocation = n;
        probe("allocation " + std::to_string(n));
    }
    faults = {};
    EXPECT_TRUE(probe("nothing fails any more"));
}

// The new card's adapter may have the memory address of the removed card's adapter. The new card must still get an
// index of its own.
TEST(CardProbe, ReinsertedCardGetsANewIndex)
{
    Board board;
    const VSMP_ADAPTER *gone = adapter_of(board);
    board.kernel.unplug(0);
    EXPECT_FALSE(board.kernel.device("vn0"));
    EXPECT_EQ(3u, multi_inf_get_idx(gone));
    board.kernel.plug(board.chip());
    EXPECT_TRUE(board.kernel.device("vni0"));
}

TEST(CardProbe, CardWithoutPowerIsNotBound)
{
    Board board({.card = [](int, chip::Options &card) { card.powered = false; }});
    EXPECT_FALSE(board.kernel.device("vn0"));
    EXPECT_EQ(Ledger{}, board.kernel.ledger()) << board.kernel.describe({});
}

TEST(InterfaceUp, FailedStepIsUndoneAndTheNextAttemptSucceeds)
{
    Board board;
    kern::Faults &faults = board.kernel.faults;
    board.open("vn0");
    board.close("vn0");
    faults = {};
    const Ledger closed = board.kernel.ledger();
    const auto open_and_close = [&](const std::string &what) {
        const bool opened = board.open("vn0") == 0;
        EXPECT_EQ(0, opened ? board.close("vn0") : 0);
        EXPECT_EQ(closed, board.kernel.ledger()) << what << '\n' << board.kernel.describe(closed);
        EXPECT_FALSE(adapter_of(board)->OpenStepsDone) << what;
        return opened;
    };
    EXPECT_TRUE(open_and_close("nothing fails"));
    const u64 allocations = faults.allocations;

    for (bool kern::Faults::*fault : {&kern::Faults::irq, &kern::Faults::module_reference}) {
        faults = {};
        faults.*fault = true;
        EXPECT_FALSE(open_and_close("a refusal of the kernel"));
        EXPECT_FALSE(adapter_of(board)->ApCfg.MBSSID[0].wdev.allow_beacon);
        faults = {};
        EXPECT_TRUE(open_and_close("after it"));
    }
    // Number of receive buffers. Their allocations are all alike, so only some of them fail in this test.
    const u64 buffers = 2 * RX_RING_SIZE;
    for (u64 n = 1; n <= allocations; n += n > 100 && n + buffers / 8 < allocations - 100 ? buffers / 8 : 1) {
        faults = {};
        faults.allocation = n;
        open_and_close("allocation " + std::to_string(n));
    }
    faults = {};
    faults.thread = 1;
    EXPECT_FALSE(open_and_close("a thread"));
    faults = {};
    EXPECT_TRUE(open_and_close("after it"));
}

TEST(InterfaceUp, FailsOnARemovedCard)
{
    Board board;
    board.open("vn0");
    board.close("vn0");
    board.chip().vanish();
    EXPECT_EQ(-1, board.open("vn0"));
    EXPECT_EQ(0, board.kernel.unloadModule());
    EXPECT_EQ(Ledger{}, board.kernel.ledger()) << board.kernel.describe({});
}

// The card is removed while its interface goes up, is up, or goes down. The driver then skips steps that need the chip,
// but must free everything.
TEST(CardRemoval, DriverUnloadsAfterRemovalAtAnyMoment)
{
    constexpr u64 moments = 16;
    u64 accesses = moments; // register accesses from open to close, counted in the first round
    for (u64 n = 0; n <= moments; n++) {
        Board board;
        const u64 before = board.chip().accesses();
        if (n > 0)
            board.chip().vanishAfterAccesses(n * accesses / moments);
        const bool opened = board.open("vn0") == 0;
        board.kernel.run(200'000);
        EXPECT_EQ(0, opened ? board.close("vn0") : 0) << n;
        if (n == 0)
            accesses = board.chip().accesses() - before;
        EXPECT_EQ(n > 0, board.chip().gone()) << n;
        EXPECT_EQ(0, board.kernel.unloadModule()) << n;
    }
}

TEST(CardRemoval, InterfaceGoesDownBeforeTheCardIsReleased)
{
    Board board({.debug = 3});
    board.open("vn0");
    board.kernel.unplug(0);
    EXPECT_TRUE(board.kernel.logged("WifiSysUpdateDevInfo(): Active=0")) << "the chip is told that the device goes";
    EXPECT_EQ(Ledger{}, board.kernel.ledger()) << board.kernel.describe({});
}

TEST(InterfaceDown, SucceedsIfRxDmaIsStalled)
{
    Board board;
    board.open("vn0");
    board.chip().settings.rx_stalled = true;
    EXPECT_EQ(0, board.close("vn0"));
    EXPECT_TRUE(board.kernel.logged("QLPciPollTxRxEmpty: RX DMA Busy"));
}

// Hooks that open and close a second network device, as those of an additional BSS do.
static VIRTUAL_INF_HOOK make_virtual_interface_hook(NetDevice *dev)
{
    return {ql_wifi_open, ql_wifi_close, virtual_if_up_handler, virtual_if_down_handler, dev};
}
static int open_virtual_interface(NetDevice *dev)
{
    VIRTUAL_INF_HOOK inf = make_virtual_interface_hook(dev);
    return run_internal_ioctl(VsmpOsGetNetDevPriv(dev), CMD_VSPRIV_IOCTL_VIRTUAL_INF_UP, &inf);
}
static int close_virtual_interface(NetDevice *dev)
{
    VIRTUAL_INF_HOOK inf = make_virtual_interface_hook(dev);
    return run_internal_ioctl(VsmpOsGetNetDevPriv(dev), CMD_VSPRIV_IOCTL_VIRTUAL_INF_DOWN, &inf);
}

TEST(InterfaceUp, FirstInterfaceStartsTheChipAndLastStopsIt)
{
    Board board;
    NetDevice *second = VsmpOSNetDevCreate(0, nullptr, IOCTL_IF_TYPE_MBSS, 0, sizeof(NET_DEV_PRIV), "vn");
    EXPECT_STREQ("vn1", second->name) << "vn0 is taken";
    VsmpOsSetNetDevPriv(second, adapter_of(board));
    const NET_DEV_HOOK hook = {
        .open = open_virtual_interface, .stop = close_virtual_interface, .priv_flags = IOCTL_IF_TYPE_MBSS};
    ASSERT_EQ(0, VsmpOSNetDevAttach(OPMODE_AP, second, &hook));

    const struct {
        const char *device;
        bool open;
        u32 ups, downs;
    } steps[] = {
        {"vn1", true, 1, 0},  {"vn0", true, 1, 0}, {"vn1", false, 1, 0},
        {"vn0", false, 1, 1}, {"vn0", true, 2, 1}, {"vn0", false, 2, 2},
    };
    for (auto &step : steps) {
        EXPECT_EQ(0, step.open ? board.open(step.device) : board.close(step.device));
        EXPECT_EQ(step.ups, board.kernel.countLogged("<==== ql_wifi_init, Status=0")) << step.device;
        EXPECT_EQ(step.downs, board.kernel.countLogged("Set Fw Own")) << step.device;
    }

    for (const char *device : {"vn1", "vn0"})
        EXPECT_EQ(0, board.open(device));
    board.close("vn0");
    board.chip().firmware->setReplyQuirk(EXT_CMD_ID_BSSINFO_UPDATE, {.times = 2, .status = 1});
    EXPECT_EQ(-1, board.open("vn0")) << "it would be dead";
    EXPECT_EQ(0, board.open("vn0"));
    for (const char *device : {"vn1", "vn0"})
        EXPECT_EQ(0, board.close(device));

    VsmpOSNetDevProtect(1);
    VsmpOSNetDevDetach(second);
    VsmpOSNetDevProtect(0);
    VsmpOSNetDevFree(second);
}

static u32 cut_through, queued;

TEST(TransmitPath, PacketTakesFastPathSlowPathOrIsFreed)
{
    Board board;
    board.open("vn0");
    VSMP_ADAPTER *pAd = adapter_of(board);
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
    add_test_station(pAd);
    const auto take = [](u32 &count, VSMP_ADAPTER *pAd, NDIS_PACKET *pkt) {
        count++;
        EXPECT_EQ(1, packet_control_block(pkt).wcid);
        VSMPFreeNdisPacket(pAd, pkt);
    };
    static const auto take_it = take;
    const std::size_t in_rings = board.kernel.ledger().packets;
    wdev.tx_pkt_ct_handle = [](VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, u8, u8) { take_it(cut_through, pAd, pkt); };
    wdev.tx_pkt_handle = [](VSMP_ADAPTER *pAd, NDIS_PACKET *pkt) {
        take_it(queued, pAd, pkt);
        return true;
    };

    const auto no_station = [](VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *) { return true; };
    const struct {
        const char *what;
        std::function<void()> when;
        std::size_t size;
        u32 cut_through, queued;
    } cases[] = {
        {"before a station is there", [] {}, 60, 0, 0},
        {"ready", [&] { wdev.ForbidTx = 0; }, 60, 1, 0},
        {"a bare header", [] {}, 14, 1, 0},
        {"less than a header", [] {}, 13, 0, 0},
        {"too long for one frame", [] {}, 2324, 0, 1},
        {"no fast path", [&] { wdev.tx_pkt_ct_handle = nullptr; }, 60, 0, 1},
        {"no path at all", [&] { wdev.tx_pkt_handle = nullptr; }, 60, 0, 0},
        {"the checker names no station", [&] { wdev.tx_pkt_checker = no_station; }, 60, 0, 0},
    };
    for (auto &c : cases) {
        c.when();
        cut_through = queued = 0;
        EXPECT_TRUE(board.kernel.send("vn0", station_frame(c.size))) << c.what;
        EXPECT_EQ((std::pair{c.cut_through, c.queued}), (std::pair{cut_through, queued})) << c.what;
        EXPECT_EQ(in_rings, board.kernel.ledger().packets) << c.what;
    }
}
