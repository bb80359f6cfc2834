#include "ql_wifi/entry/netdev.h"

#include "board/board.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <gtest/gtest.h>
#include <linux/wireless.h>

TEST(NetDev, StatisticsAreReadFromTheBssCounters)
{
    Board board;
    NetDevice *dev = board.kernel.device("vn0");
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(dev);
    pAd->ApCfg.MBSSID[0].counters = {1, 2, 3, 4, 5, 6, 7};
    const kern::NetStats &stats = *VS54xx_get_ether_stats(dev);
    EXPECT_EQ((std::vector<u64>{1, 2, 3, 4, 5, 6, 7}),
              (std::vector{stats.rx_packets, stats.tx_packets, stats.rx_bytes, stats.tx_bytes, stats.rx_errors,
                           stats.tx_errors, stats.multicast}));

    EXPECT_EQ(nullptr, vs54xx_get_wireless_stats(dev));
    board.open("vn0");
    pAd->ChannelQuality = 50;
    EXPECT_EQ(70, vs54xx_get_wireless_stats(dev)->qual.qual);
}
