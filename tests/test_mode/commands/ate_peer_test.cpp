#include "tests/test_mode/commands/ate_dual_band_testbed.h"

#include "platform/chip/mac_tables.h"

TEST(AteManualPeer, FieldsAreParsedOrGetDefaults)
{
    AteDualBandTestbed testbed;
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    const ATE_MANUAL_PEER &peer = testbed.pAd->ManualPeer;
    const struct {
        const char *item;
        s64 value;
        std::function<s64()> stored;
    } cases[] = {
        {"mac:00:11:22:33:44:55", 0x55, [&] { return peer.Addr[5]; }},
        {"mac:00:11:22:33:44:5", 0, [&] { return peer.Addr[4]; }},
        {"type:ap", 1, [&] { return peer.IsAp; }},
        {"wtbl:200", 1, [&] { return peer.Wcid; }},
        {"wtbl:", 0, [&] { return peer.Wcid; }},
        {"ownmac:17", 17, [&] { return peer.OwnMacIdx; }},
        {"mode:aanac", WMODE_A | WMODE_AN | WMODE_AC, [&] { return peer.PhyMode; }},
        {"mode:bxgn", WMODE_B | WMODE_GN, [&] { return peer.PhyMode; }},
        {"bw:80", BW_80, [&] { return peer.BW; }},
        {"nss:8", 1, [&] { return peer.Nss; }},
        {"nss:2", 2, [&] { return peer.Nss; }},
        {"sgi40:1-sgi20:2", 0x40, [&] { return peer.HtCapInfo; }},
        {"subfee:1-bfeensts:3-mubfee:1", 0x107000, [&] { return peer.VhtCapInfo; }},
        {"rxmcsnss1:2-rxmcsnss3:1", 0x12, [&] { return peer.VhtMcsSet[0]; }},
        {"maxrate:cck_4", 3, [&] { return peer.MaxRateMcs; }},
        {"maxrate:vht_12", 9, [&] { return peer.MaxRateMcs; }},
        {"maxrate:vht_12", MODE_VHT, [&] { return peer.MaxRateMode; }},
        {"maxrate:ofdm", MODE_CCK, [&] { return peer.MaxRateMode; }},
    };
    for (const auto &c : cases) {
        EXPECT_TRUE(testbed.runCommands(0, std::string("ManualAssoc=") + c.item)) << c.item;
        EXPECT_EQ(c.value, c.stored()) << c.item;
    }
}

TEST(AteManualPeer, IsAcceptedOnlyDuringTest)
{
    const std::string peer = "ManualAssoc=mac:00:11:22:33:44:55-type:sta-wtbl:1-ownmac:17-mode:aanac-nss:1-aid:5";
    AteDualBandTestbed testbed;
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_FALSE(testbed.runCommands(0, peer));
    ASSERT_TRUE(phone.sendMessage(testbed.stack("vn0").address(), "still here"));

    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    EXPECT_TRUE(testbed.runCommands(0, peer));
    const u32 own_mac = testbed.qchip.mac->wtbl(1, 0) >> 16 & 0x3F;
    EXPECT_EQ(17u, own_mac);
    EXPECT_EQ(0x33221100u, testbed.qchip.mac->wtbl(1, 1));
}
