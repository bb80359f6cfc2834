#include "ql_wifi/chip/ql5290_channel.h"

#include "ql_wifi/chip/ql5290_cal.h"

#include "platform/chip/firmware.h"
#include "platform/kernel/sched.h"

#include "tests/fixtures/one_card.h"

#include <fstream>
#include <gtest/gtest.h>

static Status answer;

TEST(ChannelSwitch, RefusedSwitchKeepsThePrimaryChannelRegister)
{
    OneCard card;
    card.pAd->chipOps.ChipSwitchChannel = [](VSMP_ADAPTER *, CHANNEL_SWITCH_CFG) { return answer; };
    const auto switched_to = [&](u8 channel, int status) {
        answer = Status(status);
        QlAsicSwitchChannel(card.pAd, {.ControlChannel = channel, .CentralChannel = channel});
        return card.qchip.peek(0x21230) & 0xFF;
    };
    EXPECT_EQ(36u, switched_to(36, 0));
    EXPECT_EQ(36u, switched_to(40, -1));
    EXPECT_EQ(40u, switched_to(40, 0));
}

static u16 cal_flags;

TEST(Calibration, EachSegmentUsesTheRecordOfTheNearestFrequency)
{
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    // not blank: without stored results, the firmware would calibrate the channel itself
    std::vector<u8> records(64 * 1024, 0x5A);
    pAd->CalDcocBuffer = pAd->CalDpdBuffer1 = pAd->CalDpdBuffer2 = records.data();
    pAd->bDCOCReloaded = pAd->bDPDReloaded = 1;
    pAd->E2pAccessMode = E2P_FLASH_MODE;
    pAd->chipOps.eeread = [](VSMP_ADAPTER *, u16, u16 *value) { *value = cal_flags; };

    using Frequencies = std::vector<int>;
    constexpr u16 DPD = 1, DCOC = 2;
    const struct {
        u16 kind;
        u8 control, centre, second, bw;
        // MHz: centre frequency of each calibration record that the driver sends to the chip
        Frequencies from;
    } cases[] = {
        {DCOC, 149, 149, 0, BW_20, {5755}},
        {DCOC, 165, 165, 0, BW_20, {5835}},
        {DCOC, 161, 161, 0, BW_20, {5805}},
        {DCOC, 181, 181, 0, BW_20, {}},
        {DCOC, 36, 42, 0, BW_80, {5210}},
        {DCOC, 36, 50, 0, BW_160, {5210, 5290}},
        {DCOC, 60, 50, 0, BW_160, {5290, 5210}},
        {DCOC, 36, 42, 155, BW_8080, {5210, 5775}},
        {DCOC, 6, 6, 0, BW_20, {2432}},
        {DPD, 149, 149, 0, BW_20, {5745}},
        {DPD, 36, 42, 155, BW_8080, {5220, 5785}},
        {DPD, 36, 66, 0, BW_160, {}},
        {DPD, 14, 14, 0, BW_20, {}},
        {DPD, 1, 3, 0, BW_40, {2422}},
        {0, 36, 36, 0, BW_20, {}},
    };
    for (auto &c : cases) {
        cal_flags = c.kind;
        card.kernel.log.clear();
        ql5290_apply_cal_data(
            pAd, {.ControlChannel = c.control, .ControlChannel2 = c.second, .CentralChannel = c.centre, .Bw = c.bw});
        Frequencies from;
        for (const kern::LogLine &line : card.kernel.log)
            if (const auto at = line.text.find("from cetral freq ["); at != std::string::npos)
                from.push_back(std::stoi(line.text.substr(at + 18)));
        EXPECT_EQ(c.from, from) << c.kind << ": " << int(c.control) << " in " << int(c.centre) << ", " << int(c.bw);
    }
}

// The power limits are in a file, and the calibration results in buffers that replace the flash. The driver must send
// both to the firmware with each channel switch. Without a file, there is no limit. Without stored results, the
// firmware calibrates the channel itself.
struct ChannelTuning : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    chip::Firmware &firmware = *card.qchip.firmware;
    const chip::Band &band = card.qchip.state.bands[0];
    const chip::Asked::Tuning &tuning = firmware.asked.bands[0].channel;
    std::vector<u8> dcoc = std::vector<u8>(64 * 1024, 0x5C), dpd = std::vector<u8>(64 * 1024, 0x5D);

    void openWithPowerLimits(const std::string &limits, const std::string &beamforming_limits = "")
    {
        const std::string folder = card.root + "/etc/wireless/ql5290";
        std::filesystem::create_directories(folder);
        std::ofstream(folder + "/ql5290-sku-bf.dat") << beamforming_limits;
        std::ofstream(folder + "/ql5290-sku.dat") << limits;
        if (limits.empty())
            std::filesystem::remove(folder + "/ql5290-sku.dat");
        ASSERT_EQ(0, card.open("vn0"));
        card.kernel.run(1000);
        pAd->E2pAccessMode = E2P_FLASH_MODE;
        pAd->chipOps.eeread = [](VSMP_ADAPTER *, u16, u16 *value) {
            *value = 3; // the EEPROM has both kinds of calibration results
        };
        firmware.asked.calibration.clear();
    }
    ~ChannelTuning()
    {
        pAd->CalDcocBuffer = pAd->CalDpdBuffer1 = pAd->CalDpdBuffer2 = nullptr;
        card.close("vn0");
    }
};

TEST_F(ChannelTuning, SwitchSendsWidthPowerLimitsAndCalibration)
{
    openWithPowerLimits("Ch6 17 18 19\n"
                        "Band: 5\n"
                        "Ch36 20 21 22\n");
    pAd->CalDcocBuffer = dcoc.data();
    pAd->CalDpdBuffer1 = pAd->CalDpdBuffer2 = dpd.data();
    pAd->bDCOCReloaded = pAd->bDPDReloaded = 1;

    constexpr u8 none = 63;
    const struct {
        u8 control, centre, second, bw;
        u8 width, cck, ofdm; // values in the chip: its own code for the width, and limits in half dBm
        std::size_t results; // number of calibration results: two for each segment
    } cases[] = {
        {6, 6, 0, BW_20, 0, 34, 38, 2},         {6, 8, 0, BW_40, 1, none, none, 2},
        {36, 36, 0, BW_20, 0, none, 40, 2},     {36, 38, 0, BW_40, 1, none, 40, 2},
        {36, 42, 0, BW_80, 2, none, 40, 2},     {36, 50, 0, BW_160, 3, none, 40, 4},
        {36, 42, 155, BW_8080, 6, none, 40, 4}, {149, 149, 0, BW_20, 0, none, none, 2},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(std::to_string(c.control) + " in " + std::to_string(c.centre) + ", " + std::to_string(c.bw));
        firmware.asked.calibration.clear();
        QlAsicSwitchChannel(pAd, {.ControlChannel = c.control,
                                  .ControlChannel2 = c.second,
                                  .CentralChannel = c.centre,
                                  .Bw = c.bw,
                                  .TxStream = 4,
                                  .RxStream = 4});
        EXPECT_EQ((std::array{c.control, c.centre, c.second, c.width}),
                  (std::array{band.control_channel, band.central_channel, band.central_channel2, band.bandwidth}));
        EXPECT_EQ((std::array{c.cck, c.ofdm}), (std::array{tuning.limits[0], tuning.limits[2]}));
        EXPECT_EQ(c.results, firmware.asked.calibration.size());
        for (const auto &[what, data] : firmware.asked.calibration)
            EXPECT_EQ(what.first == 0x59 ? 0x5C : 0x5D, data.empty() ? 0 : data[0]) << what.second << " MHz";
    }
    EXPECT_EQ(std::vector<std::string>{}, firmware.refusals);
}

// Each "Ch" line of ql5290-sku-bf.dat has the power limits of a channel in dBm, for 4, 3 and 2 transmit paths.
TEST_F(ChannelTuning, SwitchSendsBeamformingLimitForTheTransmitPaths)
{
    openWithPowerLimits("", "Ch6 17 18 19\n"
                            "Band: 5\n"
                            "Ch36 20 21 22\n");
    ASSERT_EQ(0, card.set("vn0", "BFBackoffCtrl=1"));
    // limit_of_first: the first of the ten limits that the driver sends for beamformed frames, in 0.5 dBm. It is the
    // limit from the file plus 6, 4.5 or 3 dB, for 4, 3 or 2 transmit paths. 63: the file has no limit for the channel.
    const struct {
        u8 channel, paths, limit_of_first;
    } cases[] = {{6, 4, 34 + 12}, {6, 3, 36 + 9}, {6, 2, 38 + 6}, {36, 4, 40 + 12}, {149, 4, 63}};
    for (const auto &c : cases) {
        pAd->Antenna = u8(c.paths << 4 | c.paths);
        QlAsicSwitchChannel(
            pAd, {.ControlChannel = c.channel, .CentralChannel = c.channel, .TxStream = c.paths, .RxStream = c.paths});
        card.kernel.run(1000); // the firmware gets the limits in a command of their own
        EXPECT_EQ(c.limit_of_first, firmware.asked.bands[0].bf_backoff[0][0]) << +c.channel << ", " << +c.paths;
    }
}

TEST_F(ChannelTuning, SwitchSucceedsWithoutPowerLimitsOrAfterRefusedSwitch)
{
    openWithPowerLimits("");
    QlAsicSwitchChannel(pAd, {.ControlChannel = 181, .CentralChannel = 181, .TxStream = 4, .RxStream = 4});
    EXPECT_TRUE(firmware.asked.calibration.contains({0x59, 5905})) << "a channel without a record of its own";
    QlAsicSwitchChannel(pAd, {.ControlChannel = 40, .CentralChannel = 40, .TxStream = 4, .RxStream = 4});
    EXPECT_EQ(40, band.control_channel);
    EXPECT_EQ(63, tuning.limits[0]) << "no limit";
    for (const auto &[what, data] : firmware.asked.calibration)
        EXPECT_TRUE(data.empty()) << "measured anew: " << what.second << " MHz";

    constexpr u8 channel_switch = 0x08;
    firmware.setReplyQuirk(channel_switch, {.times = 2, .status = 1}); // the driver sends a refused command twice
    QlAsicSwitchChannel(pAd, {.ControlChannel = 44, .CentralChannel = 44, .TxStream = 4, .RxStream = 4});
    EXPECT_EQ(40, pAd->TunedChannel[0]);
    EXPECT_EQ(40u, card.qchip.peek(0x21230) & 0xFF);
    QlAsicSwitchChannel(pAd, {.ControlChannel = 44, .CentralChannel = 44, .TxStream = 4, .RxStream = 4});
    EXPECT_EQ(44, pAd->TunedChannel[0]);
}

// Two threads switch the channel at the same time, and the first reply arrives late or never. Chip and driver must end
// on the same channel.
TEST_F(ChannelTuning, ConcurrentSwitchesLeaveChipAndDriverOnOneChannel)
{
    openWithPowerLimits("");
    pAd->ApCfg.MBSSID[0].wdev.channel = 48; // in each case below, the second thread switches the radio to 48
    constexpr u8 channel_switch = 0x08;
    static VSMP_ADAPTER *adapter;
    adapter = pAd;
    const auto switch_to = []<u8 CHANNEL>() {
        kern::thread_run(
            [](void *) {
                QlAsicSwitchChannel(
                    adapter, {.ControlChannel = CHANNEL, .CentralChannel = CHANNEL, .TxStream = 4, .RxStream = 4});
                return 0;
            },
            nullptr, "switcher");
    };
    const struct {
        const char *what;
        chip::ReplyQuirk manner;
    } cases[] = {
        {"late", {.times = 1, .late_us = 100'000}},
        {"too late", {.times = 1, .late_us = 5'500'000}},
        {"never", {.times = 2, .mute = true}},
    };
    for (const auto &c : cases) {
        firmware.setReplyQuirk(channel_switch, c.manner);
        switch_to.operator()<44>();
        switch_to.operator()<48>();
        card.kernel.run(20'000'000);
        EXPECT_EQ(48, band.control_channel) << c.what;
        EXPECT_EQ(48u, card.qchip.peek(0x21230) & 0xFF) << c.what;
        EXPECT_EQ(48, pAd->LastSwitch[0].ControlChannel) << c.what;
    }

    pAd->TxPowerSKU[0][0] = 33;
    firmware.setReplyQuirk(channel_switch, {.times = 2, .status = 1}); // the driver sends a refused command twice
    QlAsicSwitchChannel(pAd, {.ControlChannel = 36, .CentralChannel = 36, .TxStream = 4, .RxStream = 4});
    EXPECT_EQ(48, pAd->LastSwitch[0].ControlChannel);
    EXPECT_EQ(33, pAd->TxPowerSKU[0][0]);
}
