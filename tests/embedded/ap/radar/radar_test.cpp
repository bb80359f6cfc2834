// Radar on 5 GHz: the access point leaves its channel, listens before it sends elsewhere, and comes back after half an
// hour at the earliest.
#include "tests/fixtures/house.h"

#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u64 MS = 1000, SECOND = 1000 * MS;

bool may_have_radar(u8 channel) { return (channel >= 52 && channel <= 64) || (channel >= 100 && channel <= 144); }

// Watches what the law asks for: nothing leaves on a channel that was not listened to for a minute, nor on one that
// radar has closed.
struct RadarHouse : House {
    explicit RadarHouse(const std::string &profile, u32 five = 0) : House(profile), band(five)
    {
        air.tap = [this](const air::Frame &frame) { sent(frame); };
    }

    u8 channel() const { return qchip.state.bands[band].control_channel; }
    void pass(u64 seconds)
    {
        for (u64 i = 0; i < 10 * seconds; i++) {
            kernel.run(100 * MS);
            look();
        }
    }
    bool serves() // a beacon has just left, or will
    {
        pass(1);
        return kern::now_us() - last_sent < SECOND / 4;
    }
    void radar()
    {
        const u8 block = DfsGetCentCh(pAd, channel(), BW_80);
        for (u8 hit = u8(block - 6); hit <= block + 6; hit = u8(hit + 4))
            closed[hit] = kern::now_us();
        air.radar(channel());
    }

    std::string wrong;
    u64 longest_gap_on_2g = 0;

  private:
    void look()
    {
        if (channel() == tuned)
            return;
        tuned = channel();
        since = kern::now_us();
    }
    void sent(const air::Frame &frame)
    {
        const u64 now = kern::now_us();
        look();
        if (frame.channel <= 14) {
            if (last_on_2g)
                longest_gap_on_2g = std::max(longest_gap_on_2g, now - last_on_2g);
            last_on_2g = now;
            return;
        }
        last_sent = now;
        const auto complain = [&](const char *what) {
            wrong += what + std::to_string(frame.channel) + " at " + std::to_string(now / MS) + " ms; ";
        };
        if (may_have_radar(frame.channel) && now - since < 60 * SECOND && frame.channel == tuned)
            complain("unchecked channel ");
        const auto hit = closed.find(frame.channel);
        if (hit != closed.end() && now - hit->second > 10 * SECOND && now - hit->second < 1799 * SECOND)
            complain("closed channel ");
    }

    u32 band;
    u8 tuned = 0;
    u64 since = 0, last_sent = 0, last_on_2g = 0;
    std::map<u8, u64> closed;
};

const std::string k5G = "WirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nRDRegion=FCC\n"
                        "CountryRegionABand=7\nAutoChannelSkipList=36;40;44;48;149;153;157;161;165\n";

void close_all(VSMP_ADAPTER *pAd, u16 seconds)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        pAd->ChannelList[i].NonOccupancy = seconds;
}

} // namespace

TEST(Radar, TheAccessPointLeavesAndListensBeforeItSendsElsewhere)
{
    RadarHouse house(k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(50);
    EXPECT_FALSE(house.serves()) << "in the first check";
    house.radar(); // no beacon has to announce anything
    house.pass(2);
    EXPECT_EQ(100, house.channel() - house.channel() % 4) << "the only block left at 80 MHz";
    house.pass(70);
    EXPECT_TRUE(house.serves());
    house.radar();
    house.pass(3);
    EXPECT_EQ(TRUE, house.pAd->Dot11_H.RDMode == RD_NORMAL_MODE);
    EXPECT_FALSE(may_have_radar(house.channel())) << "all others are closed or skipped";
    EXPECT_TRUE(house.serves());

    close_all(house.pAd, 0);
    EXPECT_EQ("", house.wrong);
}
