#include "ql_wifi/hw_ctrl/resources/wdev_list.h"

#include "board/board.h"
#include "ql_wifi/embedded/common/interfaces/bss_record.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <gtest/gtest.h>

struct WdevTest : testing::Test {
    Board board;
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    AP_CFG &cfg = pAd->ApCfg;
};

TEST_F(WdevTest, InterfaceIndexesAreUniqueAndLimited)
{
    EXPECT_EQ(0, cfg.MBSSID[0].wdev.wdev_idx) << "the main BSS, since the probe";
    for (int i = 1; i < 16; i++)
        EXPECT_EQ(i, vsmp_wdev_idx_reg(pAd, &cfg.MBSSID[i].wdev));

    for (int i = 0; i < 2; i++) // the second call finds no interface, and changes nothing
        vsmp_wdev_idx_unreg(pAd, &cfg.MBSSID[3].wdev);
    EXPECT_EQ(7, vsmp_wdev_idx_reg(pAd, &cfg.MBSSID[7].wdev)) << "an empty slot before its own tempts it";
    EXPECT_EQ(3, vsmp_wdev_idx_reg(pAd, &cfg.ApCliTab[0].wdev));

    WDEV two[2] = {}, late = {};
    EXPECT_EQ(16, vsmp_wdev_idx_reg(pAd, &two[0]));
    EXPECT_EQ(17, vsmp_wdev_idx_reg(pAd, &two[1]));
    EXPECT_EQ(-1, vsmp_wdev_idx_reg(pAd, &late));
    EXPECT_EQ(18, late.wdev_idx);
    for (WDEV &wdev : two)
        vsmp_wdev_idx_unreg(pAd, &wdev);
}

TEST_F(WdevTest, BssInfoGetsAFreeIndexAndARateOfItsBand)
{
    WDEV &first = cfg.MBSSID[0].wdev, &second = cfg.MBSSID[1].wdev;
    first.PhyMode = second.PhyMode = WMODE_B;
    first.channel = 1;
    second.channel = 36;
    second.wdev_type = WDEV_TYPE_AP;
    for (u32 expected : {0, 1}) {
        WDEV &wdev = expected ? second : first;
        BssInfoArgumentLinker(pAd, &wdev);
        EXPECT_EQ(expected, wdev.bss_info_argument.BssIndex);
        EXPECT_EQ(u32(CONN_TYPE_INFRA_AP), wdev.bss_info_argument.ConnectionType);
        EXPECT_EQ(expected ? MODE_OFDM : MODE_CCK, wdev.bss_info_argument.BcTransmit.MODE);
        EXPECT_EQ(expected ? MODE_OFDM : MODE_CCK, wdev.bss_info_argument.McTransmit.MODE);
    }

    BssInfoArgumentUnLink(pAd, &first);
    std::vector<u32> given;
    for (WDEV wdev = first; given.empty() || given.back() != 0xFF; given.push_back(wdev.bss_info_argument.BssIndex))
        BssInfoArgumentLinker(pAd, &wdev);
    EXPECT_EQ(0u, given[0]);
    EXPECT_EQ(2u, given[1]);
    EXPECT_EQ(50u, given[given.size() - 2]);
}
