#include "ql_wifi/hw_ctrl/resources/wdev_list.h"

#include "board/board.h"
#include "ql_wifi/embedded/common/interfaces/bss_record.h"
#include "ql_wifi/hw_ctrl/resources/request_target.h"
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

    EXPECT_EQ(0, vsmp_wdev_idx_unreg(pAd, &cfg.MBSSID[3].wdev));
    EXPECT_EQ(-1, vsmp_wdev_idx_unreg(pAd, &cfg.MBSSID[3].wdev));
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

TEST_F(WdevTest, IoctlActsOnTheInterfaceOfItsNetdev)
{
    cfg.BssidNum = 3;
    NetDevice *second = board.kernel.addDevice("vn1"), *link = board.kernel.addDevice("apcli0");
    cfg.MBSSID[2].wdev.if_dev = second;
    cfg.ApCliTab[1].wdev.if_dev = link;

    char text[] = "Channel=36";
    const struct {
        NetDevice *dev;
        u32 type;
        void *text;
        bool up;
        int result;
        u32 index;
        const SEC_CONFIG *sec;
    } cases[] = {
        {pAd->net_dev, IOCTL_IF_TYPE_MAIN, text, false, -T_ENETDOWN, 0, nullptr},
        {second, IOCTL_IF_TYPE_MBSS, text, false, -T_ENETDOWN, 0, nullptr},
        {second, IOCTL_IF_TYPE_MBSS, text, true, 0, 2, &cfg.MBSSID[2].wdev.SecConfig},
        {pAd->net_dev, IOCTL_IF_TYPE_MBSS, text, true, 0, 0, nullptr},
        {link, IOCTL_IF_TYPE_MBSS, text, true, -T_ENETDOWN, 0, nullptr},
        {link, IOCTL_IF_TYPE_APCLI, text, true, 0, 1, &cfg.ApCliTab[1].wdev.SecConfig},
        {pAd->net_dev, IOCTL_IF_TYPE_MAIN, nullptr, false, 0, 0, &cfg.MBSSID[0].wdev.SecConfig},
        {second, IOCTL_IF_TYPE_APCLI, text, true, -T_ENETDOWN, 0, nullptr},
        {pAd->net_dev, IOCTL_IF_TYPE_MAIN, text, true, 0, 0, &cfg.MBSSID[0].wdev.SecConfig},
        {pAd->net_dev, 0x800, text, true, -T_EOPNOTSUPP, 0, nullptr},
    };
    for (auto &c : cases) {
        pAd->Flags = c.up ? u32(fVSMP_ADAPTER_INITIALIZED) : 0;
        IOCTL_TARGET_QUERY query = {.net_dev = c.dev, .priv_flags = c.type, .pData = c.text, .if_dev = c.dev};
        const auto where = testing::Message() << c.dev->name << " as 0x" << std::hex << c.type;
        EXPECT_EQ(c.result, VSMP_AP_IoctlPrepare(pAd, &query)) << where;
        EXPECT_EQ(c.index, query.index) << where;
        EXPECT_EQ(c.sec, pAd->OS_Handle->pSecConfig) << where;
    }
    cfg.MBSSID[2].wdev.if_dev = nullptr; // otherwise the driver would remove the test's device
    pAd->Flags = 0;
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
