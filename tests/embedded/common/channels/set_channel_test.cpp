// Channel switches of a running access point, by a private command or on request of another task.
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u64 SECOND = 1'000'000;

struct ChannelCard : OneCard {
    explicit ChannelCard(std::string profile) : OneCard({.profile = std::move(profile)}) {}

    // Returns the channels of the radio, of the beacon with this own-MAC index, and of the BSS: "11 11 11".
    std::string channelsInUse(u32 band, u32 own_mac, u32 bss)
    {
        kernel.run(SECOND / 10);
        return std::to_string(qchip.state.bands[band].control_channel) + " " +
               std::to_string(beaconElementByte(own_mac, is_5g_channel(pAd->ApCfg.MBSSID[bss].wdev.channel) ? 61 : 3)) +
               " " + std::to_string(pAd->ApCfg.MBSSID[bss].wdev.channel);
    }
    // Returns byte number "at" in the body of this element of the beacon, or 0 if the beacon lacks the element.
    u8 beaconElementByte(u32 own_mac, u8 id, u32 at = 0)
    {
        const auto &frame = qchip.firmware->asked.beacons[own_mac].frame;
        for (u32 pos = 32 + 36; pos + 2 < frame.size(); pos += 2 + frame[pos + 1])
            if (frame[pos] == id)
                return frame[pos + 2 + at];
        return 0;
    }
};

} // namespace

TEST(SetChannel, OtherBandKeepsItsChannel)
{
    ChannelCard card("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nCountryRegion=1\nCountryRegionABand=7\n"
                     "HT_BW=1\nVHT_BW=1\nSSID1=two\nSSID2=five\n");
    ASSERT_EQ(0, card.open("vn0"));
    ASSERT_EQ(0, card.open("vn1"));
    const struct {
        const char *device, *command, *on_2g, *on_5g;
        bool is_refused = false;
    } cases[] = {
        {"vn0", "Channel=11", "11 11 11", "36 36 36"},
        {"vn1", "Channel=149", "11 11 11", "149 149 149"},
        {"vn1", "Channel=6", "11 11 11", "149 149 149", true}, // channel 6 belongs to the other band
        {"vn0", "Channel=36", "11 11 11", "149 149 149", true},
        // channel 200 does not exist, so the band uses its first channel
        {"vn1", "Channel=200", "11 11 11", "36 36 36"},
        {"vn1", "Channel=300", "11 11 11", "44 44 44"},
        {"vn0", "Channel=0", "1 1 1", "44 44 44"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(c.is_refused, card.set(c.device, c.command) != 0) << c.command;
        EXPECT_EQ(c.on_2g, card.channelsInUse(0, 0, 0)) << c.device << c.command;
        EXPECT_EQ(c.on_5g, card.channelsInUse(1, 17, 1)) << c.device << c.command;
    }

    // The management task can't switch a channel itself, so it queues the switch.
    EXPECT_EQ(0, queue_channel_switch(card.pAd, &card.pAd->ApCfg.MBSSID[1].wdev, 48));
    EXPECT_EQ("48 48 48", card.channelsInUse(1, 17, 1));
}

// With 802.11h on 5 GHz, beacons announce a channel switch by a CSA. A band that sends no beacons yet, as during the
// CAC, switches at once.
TEST(SetChannel, CsaIsSentWhileTheBandSendsBeacons)
{
    ChannelCard card("WirelessMode=14\nChannel=36\nIEEE80211H=1\nCountryRegionABand=7\nHT_BW=1\n");
    ASSERT_EQ(0, card.open("vn0"));
    card.kernel.run(SECOND / 10);
    VSMP_ADAPTER *pAd = card.pAd;
    pAd->Dot11_H.RDMode = RD_SILENCE_MODE;
    EXPECT_EQ(0, card.set("vn0", "Channel=44"));
    EXPECT_EQ("44 44 44", card.channelsInUse(0, 0, 0));
    EXPECT_EQ(RD_NORMAL_MODE, pAd->Dot11_H.RDMode);

    // the command for channel 153 comes before the band has switched to 149, and replaces this switch
    for (const u8 wanted : {149, 153}) {
        EXPECT_EQ(0, card.set("vn0", "Channel=" + std::to_string(wanted)));
        EXPECT_EQ("44 44 " + std::to_string(wanted), card.channelsInUse(0, 0, 0));
        EXPECT_EQ(wanted, card.beaconElementByte(0, 37, 1));
        EXPECT_EQ(RD_SWITCHING_MODE, pAd->Dot11_H.RDMode);
    }
    EXPECT_EQ(0, card.set("vn0", "IEEE80211H=0,Channel=40"));
    EXPECT_EQ("40 40 40", card.channelsInUse(0, 0, 0));
    EXPECT_EQ(0, pAd->ApCfg.MBSSID[0].wdev.csa_count);
}

TEST(SetChannel, RefusedSwitchChangesNothing)
{
    ChannelCard card("WirelessMode=14\nChannel=36\nIEEE80211H=1\nCountryRegionABand=7\n");
    ASSERT_EQ(0, card.open("vn0"));
    card.kernel.run(SECOND / 10);
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
    const auto refused = [&](u8 channel) {
        const DOT11_H before = pAd->Dot11_H;
        const int moves = vsmp_set_channel(pAd, wdev, channel);
        return !moves && wdev->channel == 36 && pAd->Dot11_H.RDMode == before.RDMode && !pAd->ChannelSetBusy;
    };
    for (CHANNEL_ENTRY &entry : pAd->ChannelList)
        entry.NonOccupancy = entry.Channel == 52 ? 60 : 0;
    EXPECT_TRUE(refused(52));
    HcSetAllSupportedBandsRadioOff(pAd);
    EXPECT_TRUE(refused(40));
    HcSetAllSupportedBandsRadioOn(pAd);
    EXPECT_FALSE(vsmp_set_channel(pAd, nullptr, 40));
}

TEST(SetChannel, ChannelThatDoesNotSupportTheWidthIsRefused)
{
    ChannelCard card("WirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=1\nVHT_BW=2\n");
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_NE(0, card.set("vn0", "Channel=149"));
    EXPECT_EQ("36 36 36", card.channelsInUse(0, 0, 0));
    card.pAd->DfsParameter.DfsStopWifi = TRUE; // as if radar had left no usable channel
    EXPECT_EQ(0, card.set("vn0", "Channel=40"));
    EXPECT_EQ("40 40 40", card.channelsInUse(0, 0, 0));
    EXPECT_FALSE(card.pAd->DfsParameter.DfsStopWifi);
}

TEST(SetChannel, BssThatOpensLaterUsesTheNewChannel)
{
    ChannelCard card("BssidNum=2\nWirelessMode=9\nChannel=6\nCountryRegion=1\nSSID1=a\nSSID2=b\n");
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_EQ(0, card.set("vn0", "Channel=11"));
    EXPECT_EQ("11 11 11", card.channelsInUse(0, 0, 0));
    EXPECT_EQ(0, card.open("vn1"));
    EXPECT_EQ("11 11 11", card.channelsInUse(0, 17, 1));
    EXPECT_EQ("11 11 11", card.channelsInUse(0, 0, 0));
    EXPECT_EQ(0, card.close("vn1"));
    EXPECT_EQ(0, card.close("vn0"));
}

// During a channel switch the second BSS still sends beacons while the driver stops the first BSS. These beacons must
// contain the channel that the radio is on.
TEST(SetChannel, BeaconsNameTheRadiosChannelDuringASwitch)
{
    ChannelCard card("BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=9\nChannel=1\nHT_BW=0\n");
    ASSERT_EQ(0, card.open("vn0"));
    ASSERT_EQ(0, card.open("vn1"));
    card.kernel.run(SECOND);
    WDEV *wdev = &card.pAd->ApCfg.MBSSID[1].wdev;
    const u8 own_mac = wdev->OmacIdx;
    bool lies = false;
    card.qchip.firmware->watcher = [&](const chip::Command &) {
        const u8 channel = card.qchip.state.bands[0].control_channel;
        lies |= card.qchip.firmware->asked.beacons[own_mac].enabled && card.beaconElementByte(own_mac, 3) != channel;
    };
    UpdateBeaconHandler(card.pAd, wdev, BCN_REASON_IE_CHANGE);
    EXPECT_TRUE(vsmp_set_channel(card.pAd, wdev, 11));
    EXPECT_EQ("11 11 11", card.channelsInUse(0, own_mac, 1));
    EXPECT_FALSE(lies);
}

// After a change of the region, the band keeps its channel until another BSS opens. The stations of the first BSS are
// then disconnected. Otherwise they would search for their network on the old channel until a user intervenes.
TEST(SetChannel, BssOpenedAfterRegionChangeSwitchesTheChannel)
{
    const struct {
        const char *profile, *region;
        u8 channel;
    } cases[] = {{"WirelessMode=14\nChannel=36\nHT_BW=0\n", "CountryRegionABand=4", 149},
                 {"WirelessMode=9\nChannel=13\nCountryRegion=1\n", "CountryRegion=0", 1}};
    for (const auto &c : cases) {
        Testbed testbed(std::string("BssidNum=2\nSSID1=a\nSSID2=b\n") + c.profile);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("a"));
        ASSERT_EQ(0, testbed.set("vn0", c.region));
        testbed.wait(1000);
        EXPECT_TRUE(phone.joined()) << "it stays for now";
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.wait(1000);
        EXPECT_FALSE(phone.joined());
        EXPECT_EQ(c.channel, testbed.qchip.state.bands[0].control_channel);
        EXPECT_TRUE(phone.join("a") && testbed.station("laptop").join("b"));
    }
}

TEST(SetChannel, RadioIsTunedToTheBandOfTheChannel)
{
    static std::vector<CHANNEL_SWITCH_CFG> switches;
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
    card.open("vn0");
    pAd->archOps.archSwitchChannel = [](VSMP_ADAPTER *, CHANNEL_SWITCH_CFG cfg) { switches.push_back(cfg); };
    HDEV_RADIO_CTRL &radio = pAd->pHdevCfg->PhyCtrl[0].RadioCtrl;
    pAd->pHdevCfg->PhyCtrl[0].RfCap = RF_CAP_5G;
    radio.PhyMode = WMODE_A | WMODE_AN | WMODE_AC;
    wdev->PhyMode = radio.PhyMode;
    wlan_operate_set_state(wdev, WLAN_OPER_STATE_OPEN);

    const struct {
        const char *what;
        u8 control, central, bw, scan;
        std::vector<std::array<u8, 3>> expected; // control channel, central channel, width
        u8 ext_cha;
    } cases[] = {
        {"below the centre", 36, 42, BW_80, 0, {{36, 42, BW_80}}, EXT_CHA_ABOVE},
        {"above it", 44, 42, BW_80, 0, {{44, 42, BW_80}}, EXT_CHA_BELOW},
        {"a scan looks at 20 MHz and changes nothing", 36, 100, BW_80, 1, {{100, 100, BW_20}}, EXT_CHA_BELOW},
        {"the other band's", 36, 6, BW_20, 0, {}, EXT_CHA_BELOW},
    };
    for (auto &c : cases) {
        radio.Channel = c.control;
        wdev->wpf_op->phy.bw = c.bw;
        switches.clear();
        AsicSwitchChannel(pAd, c.central, c.scan);
        std::vector<std::array<u8, 3>> tuned;
        for (const CHANNEL_SWITCH_CFG &cfg : switches)
            tuned.push_back({cfg.ControlChannel, cfg.CentralChannel, cfg.Bw});
        EXPECT_EQ(c.expected, tuned) << c.what;
        EXPECT_EQ(c.ext_cha, radio.ExtCha) << c.what;
    }
    switches.clear();
    radio.CurStat = RADIO_STAT_OFF;
    AsicSwitchChannel(pAd, 42, 0);
    EXPECT_TRUE(switches.empty()) << "the radio is off";
}
