// Channel, TX power and antennas of a test, as the firmware and the registers receive them.
#include "tests/test_mode/ate_testbed.h"

#include "ql_wifi/mcu/fw_ids.h"

namespace {

struct AteRadio : AteTestbed, testing::Test {
    explicit AteRadio(const std::string &profile = "SSID=ci\n") : AteTestbed(profile)
    {
        EXPECT_EQ(0, QL_ATEStart(pAd));
    }
    ~AteRadio() override { EXPECT_EQ(0, QL_ATEStop(pAd)); }
};

} // namespace

TEST_F(AteRadio, OnlyValidChannelsAreSet)
{
    struct Row {
        u8 bw, channel, channel2;
        u32 pri_sel;
        u8 control; // control channel; 0: the settings are invalid
        u8 rx_streams;
    };
    constexpr Row rows[] = {
        {BW_20, 6, 0, 9, 6, 4},   {BW_40, 38, 0, 1, 40, 4},      {BW_40, 38, 0, 2, 0, 0},
        {BW_40, 1, 0, 0, 0, 0},   {BW_80, 42, 0, 3, 48, 4},      {BW_160, 50, 0, 0, 36, 2},
        {BW_160, 50, 0, 8, 0, 0}, {BW_8080, 155, 42, 5, 153, 2}, {BW_8080, 155, 42, 0, 36, 2},
    };
    band().RxAntennaSel = 0xF;
    for (const Row &row : rows) {
        band().BW = row.bw, band().Channel = row.channel, band().Channel2 = row.channel2;
        const chip::Band before = qchip.state.bands[0];
        EXPECT_EQ(row.control != 0, QL_ATESetChannel(pAd, 0, row.pri_sel, row.channel > 14) == 0);
        const chip::Band &now = qchip.state.bands[0];
        EXPECT_EQ(row.control ? row.control : before.control_channel, now.control_channel) << int(row.channel);
        EXPECT_EQ(row.control ? row.channel : before.central_channel, now.central_channel);
        if (row.control) {
            EXPECT_EQ(row.rx_streams, now.rx_streams) << int(row.bw);
        }
    }
    EXPECT_EQ(155, pAd->TunedChannel[0]);
}

TEST_F(AteRadio, ChannelSwitchFailsIfFirmwareRefuses)
{
    band().Channel = 11;
    qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 1, .status = 1});
    EXPECT_NE(0, QL_ATESetChannel(pAd, 0, 0, 0));
    EXPECT_NE(11, qchip.state.bands[0].central_channel);
    EXPECT_NE(11, pAd->TunedChannel[0]);
}

// At 160 MHz, the driver sends training frames. The firmware measures their signal strength on both 80 MHz segments,
// and equalizes the segments. Cards with amplifiers outside the chip need no training.
TEST_F(AteRadio, SendsTrainingFramesAt160MHz)
{
    band().BW = BW_160, band().Channel = 50;
    ASSERT_EQ(0, QL_ATESetChannel(pAd, 0, 0, 1));
    EXPECT_EQ(0u, sent.size());
    qchip.firmware->external_amplifiers = false;
    band().TxCount = 1; // number of frames set for the test; the training frames must not change it
    ASSERT_EQ(0, QL_ATESetChannel(pAd, 0, 0, 1));
    wait(20);
    ASSERT_LT(20u, sent.size());
    EXPECT_EQ(1u, band().TxCount);
    EXPECT_EQ(100u, sent[0].bytes.size());
    EXPECT_EQ(std::tuple(100u, 9, 2, BW_160), std::tuple(band().TxLength, band().Mcs, band().Nss, band().PerPktBW));
    EXPECT_EQ(0u, band().TxDoneCount) << "they are nobody's result";

    band().TxCount = ~0u, band().TxLength = 1000; // endless test frames: they must stop for the training frames
    ASSERT_EQ(0, QL_ATEStartTx(pAd, 0));
    wait(5);
    ASSERT_EQ(0, QL_ATESetChannel(pAd, 0, 0, 1));
    EXPECT_EQ(100u, sent.back().bytes.size());
}

TEST_F(AteRadio, TxPowerOfOneAntennaIsSetInEepromImage)
{
    const u8 before = pAd->e2p_buffer[94]; // TX power of the second antenna on 2.4 GHz
    EXPECT_EQ(0, QL_ATESetTxPower1(pAd, {.Power = 0, .Band = 0}));
    EXPECT_EQ(before, pAd->e2p_buffer[94]) << "none was named";
    EXPECT_EQ(0, QL_ATESetTxPower1(pAd, {.Power = 0x21, .Band = 0}));
    EXPECT_EQ(0x21, pAd->e2p_buffer[94]);
    EXPECT_EQ(0x21, pAd->ATECtrl.TxPower[1]);
    qchip.firmware->setReplyQuirk(EXT_CMD_ID_SET_TX_POWER_CTRL, {.times = 1, .status = 1});
    EXPECT_NE(0, QL_ATESetTxPower1(pAd, {.Power = 0x22, .Band = 0}));
    EXPECT_EQ(0x21, pAd->e2p_buffer[94]) << "the firmware did not take it";
    ASSERT_EQ(0, QL_ATEStop(pAd));
    EXPECT_EQ(before, pAd->e2p_buffer[94]);
}

// The first test ends on 5 GHz. The second one begins on 2.4 GHz, so its TX power must be that of 2.4 GHz, even before
// a channel is set.
TEST_F(AteRadio, SecondTestSets2GHzTxPowerBeforeChannelSwitch)
{
    band().Channel = 36;
    ASSERT_EQ(0, QL_ATESetChannel(pAd, 0, 0, 1));
    ASSERT_EQ(0, QL_ATEStop(pAd) | QL_ATEStart(pAd));
    EXPECT_EQ(0, QL_ATESetTxPower1(pAd, {.Power = 0x21, .Band = 0}));
    EXPECT_EQ(0x21, pAd->e2p_buffer[94]);
}

// CCK and OFDM frames are sent only by the selected antennas: the driver disables the antenna paths of all others.
TEST_F(AteRadio, CckAndOfdmUseOnlySelectedAntennas)
{
    const auto path = [this](u32 antenna) { return qchip.firmware->asked.rf_registers[{antenna, 0x48}] >> 20; };
    const auto fields = [this] {
        return std::tuple(qchip.peekAt(0x810600D0) & 0x1F, qchip.peekAt(0x810600D4) >> 16 & 0x1F,
                          qchip.peekAt(0x810600E0) >> 8 & 0xF, qchip.peekAt(0x810600E4) >> 24 & 0xF);
    };
    ASSERT_EQ(0, QlATEInitCCK_OFDM_Path(pAd, 0));
    EXPECT_EQ(std::tuple(8u, 0xEu, 5u, 0xBu), fields());
    for (const s32 all : {0, s32(0x80000001)}) {
        EXPECT_EQ(0, QlATESetCCK_OFDM_Path(pAd, all, 0));
        EXPECT_EQ(std::tuple(8u, 0xEu, 5u, 0xBu), fields());
    }
    ASSERT_EQ(0, QlATESetCCK_OFDM_Path(pAd, 0x5, 0));
    wait(1); // the driver doesn't wait for a reply to the last command
    EXPECT_EQ(std::tuple(8u, 0x1Bu, 5u, 0xFu), fields());
    EXPECT_EQ((std::array{3u, 0x288u, 3u, 0x288u}), (std::array{path(0), path(1), path(2), path(3)}));
}

// Each band of this card has two antennas, which bits 0 and 1 select. If neither bit is set, as in 0xC, the band uses
// both antennas.
TEST(AteRadioDbdc, AntennaOfOtherBandIsIgnored)
{
    AteTestbed testbed(DBDC_PROFILE, {"vn0", "vn1"});
    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    EXPECT_EQ(0, QlATEInitCCK_OFDM_Path(testbed.pAd, 1) | QlATESetCCK_OFDM_Path(testbed.pAd, 0xC, 1));
    testbed.wait(1);
    EXPECT_EQ(0x500u, testbed.qchip.peekAt(0x810600E0) & 0xF00);
}
