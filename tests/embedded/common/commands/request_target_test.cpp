#include "ql_wifi/embedded/common/commands/request_target.h"

#include "board/board.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <gtest/gtest.h>

TEST(RequestTarget, IoctlActsOnTheInterfaceOfItsNetdev)
{
    Board board;
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    AP_CFG &cfg = pAd->ApCfg;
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
