// Private commands that change modes, channel widths, rates and block-ack settings of a running access point.
#include "tests/fixtures/one_card.h"

#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

struct ModeCard : OneCard {
    explicit ModeCard(std::string profile) : OneCard({.profile = std::move(profile)}) {}
    MBSS_ENTRY &bss(u32 idx = 0) { return pAd->ApCfg.MBSSID[idx]; }

    // Returns the radio's "channel/centre/width", and the width bits of the HT Operation element in the beacon.
    std::string describeRadioAndBeacon(u32 band = 0)
    {
        kernel.run(100'000);
        const chip::Band &now = qchip.state.bands[band];
        std::string text = std::to_string(now.control_channel) + "/" + std::to_string(now.central_channel) + "/" +
                           std::to_string(now.bandwidth);
        const auto &frame = qchip.firmware->asked.beacons[band ? 17 : 0].frame;
        for (u32 pos = 32 + 36; pos + 2 < frame.size(); pos += 2 + frame[pos + 1])
            if (frame[pos] == 61)
                text += " " + std::to_string(frame[pos + 3] & 7);
        return text;
    }
};

} // namespace

TEST(ModeCommands, NewWidthReachesRadioAndBeaconAtOnce)
{
    ModeCard card("WirelessMode=9\nChannel=6\nHT_BW=0\nHT_BSSCoexistence=0\n");
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_EQ("6/6/0 0", card.describeRadioAndBeacon());
    EXPECT_EQ(0, card.set("vn0", "HtBw=1,HtExtcha=1"));
    EXPECT_EQ("6/8/1 5", card.describeRadioAndBeacon());
    EXPECT_EQ(0, card.set("vn0", "HtExtcha=0"));
    EXPECT_EQ("6/4/1 7", card.describeRadioAndBeacon());
    EXPECT_EQ(0, card.set("vn0", "VhtBw=1"));
    EXPECT_EQ("6/4/1 7", card.describeRadioAndBeacon()) << "2.4 GHz has no such width";

    // The BSS has fallen back to 20 MHz because of a neighbouring network. It returns to 40 MHz when a command disables
    // coexistence.
    card.pAd->CoexFallbackTo20 = TRUE;
    wlan_operate_set_ht_bw(&card.bss().wdev, HT_BW_20M);
    wlan_operate_set_ext_cha(&card.bss().wdev, EXT_CHA_NONE);
    EXPECT_EQ(0, card.set("vn0", "HtBssCoex=0"));
    EXPECT_EQ("6/4/1 7", card.describeRadioAndBeacon());
    EXPECT_EQ(0, card.set("vn0", "HtBw=0"));
    EXPECT_EQ("6/6/0 0", card.describeRadioAndBeacon());
}

TEST(ModeCommands, VhtWidthSetsTheCentreChannel)
{
    ModeCard card("WirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=1\nVHT_BW=0\n");
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_EQ("36/38/1 5", card.describeRadioAndBeacon());
    EXPECT_EQ(0, card.set("vn0", "VhtBw=1"));
    EXPECT_EQ("36/42/2 5", card.describeRadioAndBeacon());
    EXPECT_EQ(0, card.set("vn0", "VhtBw=7"));
    EXPECT_EQ("36/38/1 5", card.describeRadioAndBeacon());
}

TEST(ModeCommands, WirelessModeChangesBandAndRates)
{
    ModeCard card("WirelessMode=9\nChannel=6\nCountryRegionABand=7\n");
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_NE(0, card.set("vn0", "WirelessMode=17"));
    EXPECT_EQ(WMODE_2G, card.bss().wdev.PhyMode);
    EXPECT_EQ(0, card.set("vn0", "WirelessMode=1"));
    EXPECT_EQ(WMODE_B, card.bss().wdev.PhyMode);
    EXPECT_EQ(4, card.bss().wdev.SupRateLen);
    EXPECT_EQ(0, card.set("vn0", "Channel=1"));
    EXPECT_EQ(WMODE_B, card.bss().wdev.PhyMode) << "a move is no new mode";
    EXPECT_EQ("1/1/0", card.describeRadioAndBeacon());
    EXPECT_EQ(0, card.set("vn0", "WirelessMode=14")); // mode 14 exists only on 5 GHz, so the band changes
    EXPECT_EQ("36/36/0 0", card.describeRadioAndBeacon());
    EXPECT_EQ(WMODE_5G, card.bss().wdev.PhyMode);
    EXPECT_EQ(0, card.set("vn0", "WirelessMode=9"));
    EXPECT_EQ("1/1/0 0", card.describeRadioAndBeacon());
}

TEST(ModeCommands, ValuesAreValidatedBeforeStoring)
{
    ModeCard card("WirelessMode=9\nChannel=6\nHT_TxStream=2\n");
    ASSERT_EQ(0, card.open("vn0"));
    COMMON_CONFIG &cfg = card.pAd->CommonCfg;
    wlan_config_set_tx_stream(&card.bss().wdev, 3);
    const auto ba = [&cfg](u32 mask) { return [&cfg, mask] { return field_get(cfg.BACapability, mask); }; };
    const auto mcs = [&card] { return u32(card.bss().DesiredTxSetting.MCS); };
    const auto mode = [&card] { return u32(card.bss().DesiredTxSetting.FixedTxMode); };
    const struct {
        const char *command;
        bool taken;
        u32 value;
        std::function<u32()> stored;
    } cases[] = {
        {"HtBaWinSize=32", true, 64, ba(BA_CAP_RX_WINDOW)},
        {"HtMpduDensity=9", true, 4, ba(BA_CAP_MPDU_DENSITY)},
        {"HtMIMOPS=1", true, 1, ba(BA_CAP_MIMO_PS)},
        {"HtMIMOPS=7", true, 3, ba(BA_CAP_MIMO_PS)},
        {"HtAmsdu=5", true, 1, ba(BA_CAP_AMSDU_ENABLE)},
        {"HtAutoBa=0", true, 2, ba(BA_CAP_POLICY)},
        {"HtTxBASize=0", true, 7, [&] { return cfg.TxBASize; }},
        {"HtTxBASize=63", true, 62, [&] { return cfg.TxBASize; }},
        {"HtGi=2", false, 0, [] { return 0; }},
        {"HtMcs=20", true, 33, mcs},
        {"HtMcs=32", true, 32, mcs},
        {"HtMcs=2:9", true, 33, mcs},
        {"FixedTxMode=CCK", true, FIXED_TXMODE_CCK, mode},
        {"HtMcs=2:7", true, 0x17, mcs},
        {"HtMcs=3:1", false, 0x17, mcs}, // its code would be 33, which is MCS_AUTO
        {"HtMcs=0:5", true, 33, mcs},
        {"HtMcs=:", true, FIXED_TXMODE_VHT, mode},
        {"HtRdg=1", true, 0, [&] { return cfg.HtRdg; }},
        {"BASetup=00:11:22:33:44:55-3", false, 0, [] { return 0; }}, // no station has this address
        {"BAOriTearDown=200-3", false, 0, [] { return 0; }},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(c.taken, card.set("vn0", c.command) == 0) << c.command;
        EXPECT_EQ(c.value, c.stored()) << c.command;
    }
    card.pAd->MacTab.Content[5].EntryType = ENTRY_TYPE_STA_CLIENT;
    EXPECT_EQ(0, card.set("vn0", "BAOriTearDown=5-3"));
    EXPECT_TRUE(card.kernel.logged("tear down ori ba,wcid=5,tid=3"));
    EXPECT_NE(0, card.set("vn0", "BARecTearDown=5-8"));
    card.pAd->MacTab.Content[5].EntryType = ENTRY_TYPE_FREE;
}
