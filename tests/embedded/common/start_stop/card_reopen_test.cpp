// Settings and state of a card after it was closed and opened again.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

struct Topic {
    const char *name;
    std::size_t at, size;
};

struct ReopenedCard : Testbed {
    ReopenedCard() : Testbed("SSID=ci\nWirelessMode=9\nChannel=6\n") {}

    std::vector<u8> openAndCopyAdapter(u64 ms)
    {
        EXPECT_EQ(0, Testbed::open("vn0") | Testbed::open("apcli0"));
        wait(ms);
        const u8 *record = reinterpret_cast<const u8 *>(pAd);
        return {record, record + sizeof *pAd};
    }
    void close()
    {
        Testbed::close("apcli0");
        Testbed::close("vn0");
    }
    template <class T>
    std::size_t offsetInAdapter(const T &part) const
    {
        return std::size_t(reinterpret_cast<const u8 *>(&part) - reinterpret_cast<const u8 *>(pAd));
    }
    template <class T>
    Topic findAdapterPart(const char *name) const
    {
        return {name, offsetInAdapter(static_cast<const T &>(*pAd)), sizeof(T)};
    }
};

} // namespace

static void rewriteProfile(const Testbed &testbed, const std::string &text)
{
    std::ofstream(std::filesystem::path(testbed.root) / "etc/wireless/VS5460/VS5460.dat") << text;
}

TEST(CardReopen, SettingsMadeByCommandsAreReset)
{
    ReopenedCard card;
    const std::vector<u8> before = card.openAndCopyAdapter(500);
    std::vector<bool> moves(before.size()); // bytes that change without a command: clocks, counters, addresses
    const auto ignore_changes_of = [&](const auto &part) {
        std::fill_n(moves.begin() + long(card.offsetInAdapter(part)), sizeof part, true);
    };
    ignore_changes_of(card.pAd->HwCtrl.ReserveHead);
    ignore_changes_of(card.pAd->HwCtrl.Queue.task.kthread_task);
    ignore_changes_of(card.pAd->HwCtrl.SerTask.kthread_task);
    ignore_changes_of(card.pAd->ScanCtrl.ScanTimer);
    ignore_changes_of(card.pAd->ApCfg.ApCliTab[0].ProbeTimer);
    ignore_changes_of(card.pAd->pWscElem);
    ignore_changes_of(card.pAd->Bss2040CoexistTimer);
    ignore_changes_of(card.pAd->pMeasureReqTab);
    ignore_changes_of(card.pAd->pTpcReqTab);
    // only the first ChannelListNum entries of this list are valid
    ignore_changes_of(card.pAd->DfsParameter.DfsChannelList);
    for (const u64 ms : {500, 700, 1300, 500}) {
        EXPECT_TRUE(card.station("phone").join("ci"));
        card.close();
        const std::vector<u8> now = card.openAndCopyAdapter(ms);
        for (std::size_t i = 0; i < now.size(); i++)
            moves[i] = moves[i] || now[i] != before[i];
    }

    card.station("phone").join("ci");
    card.station("phone").action({4, 0, 72, 1, 6}); // the station requests 20 MHz for the BSS
    card.wait(100);
    for (const COMMAND_FILE *file : all_command_files())
        for (const PRIV_CMD_ENTRY &row : file->set)
            for (const std::string value : {"1", "1-1-1", "1:1:1:1:1:1:1"}) {
                const std::string keyword = row.keyword;
                const bool outlives_cards = keyword.starts_with("efuse") || keyword == "bufferWriteBack";
                for (const char *device : {"vn0", "apcli0"})
                    if (!outlives_cards)
                        card.set(device, keyword + "=" + value);
                // ends a factory test that the command has started, so that the driver's timers run again
                if (ate_running(card.pAd))
                    card.set("vn0", "ATE=ATESTOP");
            }
    card.close();
    const std::vector<u8> after = card.openAndCopyAdapter(500);

    const Topic topics[] = {
        card.findAdapterPart<FirmwareChannel>("FirmwareChannel"),
        card.findAdapterPart<FirmwareSettings>("FirmwareSettings"),
        card.findAdapterPart<ChipTables>("ChipTables"),
        card.findAdapterPart<HardwareControl>("HardwareControl"),
        card.findAdapterPart<InterfaceSlots>("InterfaceSlots"),
        card.findAdapterPart<CommonConfiguration>("CommonConfiguration"),
        card.findAdapterPart<Channels>("Channels"),
        card.findAdapterPart<SpectrumManagement>("SpectrumManagement"),
        card.findAdapterPart<RadarDetection>("RadarDetection"),
        card.findAdapterPart<BackgroundScan>("BackgroundScan"),
        card.findAdapterPart<Airtime>("Airtime"),
        card.findAdapterPart<Beamforming>("Beamforming"),
        card.findAdapterPart<MacCounters>("MacCounters"),
        card.findAdapterPart<ReceiveVectors>("ReceiveVectors"),
        card.findAdapterPart<BurstTuning>("BurstTuning"),
        card.findAdapterPart<TimingMeasurement>("TimingMeasurement"),
        card.findAdapterPart<ManagementCore>("ManagementCore"),
        card.findAdapterPart<PowerLimits>("PowerLimits"),
        card.findAdapterPart<CarrierSense>("CarrierSense"),
        card.findAdapterPart<RateAdaptation>("RateAdaptation"),
        card.findAdapterPart<Stations>("Stations"),
        card.findAdapterPart<Scanning>("Scanning"),
        card.findAdapterPart<BlockAck>("BlockAck"),
        card.findAdapterPart<AccessPoint>("AccessPoint"),
        card.findAdapterPart<ChannelChoice>("ChannelChoice"),
        card.findAdapterPart<WSC_CARD_STATE>("WSC_CARD_STATE"),
    };
    for (const Topic &topic : topics)
        for (std::size_t i = 0; i < topic.size; i++)
            if (const std::size_t at = topic.at + i; !moves[at] && after[at] != before[at])
                ADD_FAILURE() << topic.name << " byte " << i << ": " << +before[at] << " -> " << +after[at];
    EXPECT_FALSE(card.pAd->PDMAMonitorEn || card.pAd->PSEMonitorEn);
}

TEST(CardReopen, TimestampVersionReturnsToChipDefault)
{
    ReopenedCard card;
    card.openAndCopyAdapter(100);
    const u8 of_chip = card.pAd->chipCap.TmrVer;
    ASSERT_EQ(0, card.set("vn0", of_chip ? "TmrVer=0" : "TmrVer=1"));
    ASSERT_NE(of_chip, card.pAd->chipCap.TmrVer);
    card.close();
    card.openAndCopyAdapter(100);
    EXPECT_EQ(of_chip, card.pAd->chipCap.TmrVer);
}

TEST(CardReopen, FailedNetdevRegistrationIsRetried)
{
    Testbed testbed("BssidNum=3\nSSID=a;b;c\nApCliEnable=1\n");
    testbed.kernel.faults.register_netdev = true;
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.kernel.faults.register_netdev = false;
    testbed.close("vn0");
    EXPECT_EQ(0, testbed.open("vn0") | testbed.open("vn1") | testbed.open("vn2") | testbed.open("apcli0"));
    EXPECT_TRUE(testbed.station("phone").join("c"));
}

TEST(CardReopen, BssOnAnotherBandUsesTheLinkOfThatBand)
{
    const std::string two_bands = "Default\nDBDC_MODE=1\nBssidNum=3\nChannel=6;6;36\nSSID=a;b;c\nApCliEnable=1;1\n";
    Testbed testbed("");
    for (const char *modes : {"9;9;14", "9;14;14"}) {
        rewriteProfile(testbed, two_bands + "WirelessMode=" + modes + '\n');
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.close("vn0");
    }
    EXPECT_EQ(&testbed.pAd->ApCfg.ApCliTab[1].wdev, testbed.pAd->CliLinkMap[1].pCliWdev);
}

TEST(CardReopen, LinkRemovedFromTheProfileDoesNotOpen)
{
    Testbed testbed("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID=a;b\nApCliEnable=1;1\n");
    const char *devices[] = {"vn0", "vn1", "apcli0", "apcli1"};
    for (const char *device : devices)
        ASSERT_EQ(0, testbed.open(device));
    for (const char *device : devices)
        ASSERT_EQ(0, testbed.close(device));
    rewriteProfile(testbed, "Default\nWirelessMode=9\nChannel=6\nSSID=a\nApCliEnable=1\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    EXPECT_NE(0, testbed.open("apcli1"));
}

// When the card's MAC address changes, the client link's address must change, too. The root access point may admit only
// the new address, and another card may now use the old one.
TEST(CardReopen, LinkAddressFollowsTheCardAddress)
{
    Testbed testbed("");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.close("vn0");
    rewriteProfile(testbed, "Default\nMacAddress=00:01:22:33:44:55\n");
    ASSERT_EQ(0, testbed.open("apcli0"));
    const air::Address expected{0x06, 0x01, 0x22, 0x33, 0x44, 0x55};
    EXPECT_EQ(expected, testbed.stack("apcli0").address());
    EXPECT_TRUE(std::ranges::any_of(testbed.qchip.state.own_macs,
                                    [&](const chip::OwnMac &own) { return own.active && own.address == expected; }));
}

TEST(CardReopen, AddedBssLogsThatTheDriverMustBeReloaded)
{
    Testbed testbed("SSID=a\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.close("vn0");
    rewriteProfile(testbed, "Default\nBssidNum=2\nSSID=a;b\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_TRUE(testbed.kernel.logged("load the driver anew"));
}
