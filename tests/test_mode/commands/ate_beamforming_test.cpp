// A beamforming test needs two cards, the tested card and a "golden device" that receives its frames. Each card is
// configured by a command of its own.
#include "tests/test_mode/commands/ate_dual_band_testbed.h"

#include "ql_wifi/test_mode/ate_backup.h"

namespace {

constexpr u8 TAGS = 6, STATION_RECORD = 0xFF;
constexpr chip::Address GOLDEN{0x00, 0x11, 0x11, 0x11, 0x11, 0x11}, TESTED{0x00, 0x22, 0x22, 0x22, 0x22, 0x22};

struct BfPairTestbed : AteDualBandTestbed {
    const chip::State &air = qchip.state;
    // Expects that station 1 is this peer, and that its BSS uses a MAC address of the band.
    void expectTestPeer(u8 band, const chip::Address &peer)
    {
        const u8 bss = band;
        EXPECT_EQ(peer, air.stations[1].address);
        EXPECT_EQ(bss, air.stations[1].bss);
        EXPECT_EQ(band ? 17 : 0, air.bsses[bss].own_mac);
        EXPECT_EQ(band, air.own_macs[air.bsses[bss].own_mac].band);
        EXPECT_EQ(TESTED, air.bsses[bss].bssid);
    }
    void expectFramesToGoldenDevice(u8 band)
    {
        const chip::Block addresses = chip::Block{}.append(GOLDEN).append(TESTED).append(TESTED);
        ASSERT_FALSE(sent.empty());
        EXPECT_EQ(band, sent.back().how.band);
        EXPECT_TRUE(std::equal(addresses.begin(), addresses.end(), sent.back().bytes.begin() + 4));
    }
    void endTestAndExpectJoins()
    {
        EXPECT_TRUE(runCommands(0, "ATE=ATESTOP"));
        expectStationsCanJoin();
    }
};

} // namespace

TEST(AteBeamforming, FramesUseWrittenProfileOnEachBand)
{
    for (const u8 band : {0, 1}) {
        BfPairTestbed testbed;
        ASSERT_TRUE(testbed.runCommands(band, "ATETxBfInit=0,ATEEBfProfileConfig=02:00:01"));
        testbed.expectTestPeer(band, GOLDEN);
        const chip::Block &record = testbed.qchip.firmware->asked.profiles[{STATION_RECORD, 1}];
        EXPECT_EQ((std::vector<u8>{2, 1, 1}), (std::vector<u8>{record.at(0), record.at(9), record.at(10)}));

        const chip::Block &tags = testbed.qchip.firmware->asked.profiles[{TAGS, 2}];
        const auto is_invalid = [&] { return (tags.at(1) & 8) != 0; };
        EXPECT_TRUE(is_invalid());
        EXPECT_TRUE(testbed.runCommands(band, "ATETxPacketWithBf=01:01:05"));
        EXPECT_FALSE(is_invalid());
        testbed.wait(100);
        EXPECT_EQ(5u, testbed.band(band).TxDoneCount);
        testbed.expectFramesToGoldenDevice(band);
        // makes the beamforming profile invalid, and sends no frames
        EXPECT_TRUE(testbed.runCommands(band, "ATETxPacketWithBf=00:01:05"));
        testbed.wait(100);
        EXPECT_TRUE(is_invalid());
        EXPECT_EQ(5u, testbed.band(band).TxDoneCount);
        testbed.endTestAndExpectJoins();
    }
}

static std::string channel_parameters(u8 band) { return band ? ":100:000:1" : ":006:000:0"; }

TEST(AteBeamforming, TestedCardSendsContinuouslyOnEachBand)
{
    for (const u8 band : {0, 1}) {
        const std::string rest = ":00:00:01:04:18" + channel_parameters(band) + ":01500";
        BfPairTestbed testbed;
        // 01 stands for OFDM, which has no beamforming
        EXPECT_FALSE(testbed.runCommands(band, "ATEConTxETxBfInitProc=01" + rest));
        EXPECT_FALSE(ate_running(testbed.pAd));
        ASSERT_TRUE(testbed.runCommands(band, "ATEConTxETxBfInitProc=02" + rest));
        testbed.expectTestPeer(band, GOLDEN);
        EXPECT_EQ(band ? 100 : 6, testbed.air.bands[band].control_channel);
        EXPECT_EQ(band ? 3 : 15, testbed.band(band).TxAntennaSel);
        EXPECT_TRUE(testbed.runCommands(band, "ATE=TXFRAME"));
        testbed.wait(100);
        EXPECT_LT(10u, testbed.band(band).TxDoneCount);
        testbed.endTestAndExpectJoins();
    }
}

TEST(AteBeamforming, GoldenDeviceIsConfiguredOnEachBand)
{
    for (const u8 band : {0, 1}) {
        BfPairTestbed testbed;
        const u32 before = testbed.qchip.peekAt(ATE_REG_GOLDEN_DEVICE);
        ASSERT_TRUE(testbed.runCommands(band, "ATEConTxETxBfGdProc=02:00:00" + channel_parameters(band)));
        EXPECT_EQ(0x8001u, testbed.qchip.peekAt(ATE_REG_GOLDEN_DEVICE));
        EXPECT_TRUE(testbed.qchip.firmware->asked.bands[band].test.vectors);
        EXPECT_EQ(GOLDEN, testbed.air.own_macs[band ? 17 : 0].address);
        EXPECT_EQ(TESTED, testbed.air.stations[1].address);
        testbed.endTestAndExpectJoins();
        EXPECT_EQ(before, testbed.qchip.peekAt(ATE_REG_GOLDEN_DEVICE));
    }
}

TEST(AteBeamforming, AnglesAreRelativeToLastAntenna)
{
    constexpr u8 ANGLES = 8;
    AteTestbed testbed; // a card with one band, which has all four antennas
    ASSERT_EQ(0, testbed.set("vn0", "ATETxBfInit=0"));
    EXPECT_NE(0, testbed.set("vn0", "ATETxBfChanProfileUpdate=002:005:000:000:040:000:080:000:0100:000:180"));
    EXPECT_EQ(0, testbed.set("vn0", "ATETxBfChanProfileUpdate=002:005:001:000:040:000:080:000:100:000:180"));
    EXPECT_EQ(0, testbed.set("vn0", "ATETxBfProfileRead=002:005"));
    testbed.wait(10);
    const chip::Block &angles = testbed.qchip.firmware->asked.profiles[{ANGLES, 2 | 5 << 8}];
    const auto of_9_bits = [&](u32 at) { return (angles.at(at) | angles.at(at + 1) << 8) & 0x1FF; };
    EXPECT_EQ(0x140, of_9_bits(0)); // 0x180 - 0x040
    EXPECT_EQ(0x100, of_9_bits(2));
    EXPECT_EQ(0x080, of_9_bits(4));
}
