#include "ql_wifi/chip/ql5290_channel.h"

#include "ql_wifi/chip/ql5290_cal.h"

#include "tests/one_card.h"

#include <gtest/gtest.h>

static int answer;

TEST(ChannelSwitch, ARefusedOneKeepsThePrimaryChannel)
{
    OneCard card;
    card.pAd->chipOps.ChipSwitchChannel = [](VSMP_ADAPTER *, CHANNEL_SWITCH_CFG) { return answer; };
    const auto switched_to = [&](u8 channel, int status) {
        answer = status;
        QlAsicSwitchChannel(card.pAd, {.ControlChannel = channel, .CentralChannel = channel});
        return card.qchip.peek(0x21230) & 0xFF;
    };
    EXPECT_EQ(36u, switched_to(36, 0));
    EXPECT_EQ(36u, switched_to(40, -1));
    EXPECT_EQ(40u, switched_to(40, 0));
}

static u16 cal_flags;

TEST(Calibration, EachSegmentTakesTheRecordOfItsNeighbourhood)
{
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    std::vector<u8> records(64 * 1024);
    pAd->CalDcocBuffer = pAd->CalDpdBuffer1 = pAd->CalDpdBuffer2 = records.data();
    pAd->bDCOCReloaded = pAd->bDPDReloaded = 1;
    pAd->E2pAccessMode = E2P_FLASH_MODE;
    pAd->chipOps.eeread = [](VSMP_ADAPTER *, u16, u16 *value) {
        *value = cal_flags;
        return 0;
    };

    using Frequencies = std::vector<int>;
    constexpr u16 DPD = 1, DCOC = 2;
    const struct {
        u16 kind;
        u8 control, centre, second, bw;
        Frequencies from; // none: measured anew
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
