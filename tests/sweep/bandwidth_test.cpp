// Two BSSs and a client link on each band, while the BSSs, their stations and the root access points change their
// channel widths at random. No data frame may be wider than its receiver supports. When all settings are restored, the
// frames must have the same widths as at the start.
#include "tests/fixtures/child_process.h"
#include "tests/fixtures/testbed.h"
#include "tests/sweep/sweep.h"

#include "platform/air/root_ap.h"

#include <gtest/gtest.h>

#include <random>

using namespace air;

namespace {

constexpr u8 HT_OPERATION_ID = 61, VHT_OPERATION_ID = 192;
constexpr u32 NETWORKS = 4, kActionCount = 60;
constexpr const char *kBss[NETWORKS] = {"vn0", "vn1", "vn2", "vn3"}, *kLinks[2] = {"apcli0", "apcli1"};
constexpr const char *kNames[NETWORKS] = {"a", "b", "c", "d"};
constexpr u32 band_of(u32 network) { return network / 2; }
constexpr Address kTelevision{0x01, 0, 0x5E, 1, 2, 3}, kRoots[2] = {{2, 0, 0, 0, 0, 9}, {2, 0, 0, 0, 0, 8}};

class BandwidthScenario : public Testbed {
  public:
    explicit BandwidthScenario(u64 seed)
        : Testbed("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID1=a\nSSID2=b\nSSID3=c\n"
                  "SSID4=d\nHT_BW=1\nVHT_BW=1\nHT_EXTCHA=1\nHT_BSSCoexistence=0\nIEEE80211H=0\nMcastPhyMode=3;4\n"
                  "ApCliEnable=1;1\nApCliSsid=low;high\nApCliWirelessMode=9;14\n"),
          random(seed)
    {
        for (const char *device : kBss)
            EXPECT_EQ(0, open(device));
        for (const char *device : kLinks)
            EXPECT_EQ(0, open(device));
        wait(5000);
        const std::string before = measureAndCheckFrameWidths();
        EXPECT_EQ("a 1 1 b 1 1 c 2 1 d 2 1 apcli0 1 apcli1 2 ", before);
        for (u32 i = 0; i < kActionCount && !failed_since_fork(); i++) {
            runRandomAction();
            wait(1500);
            measureAndCheckFrameWidths();
        }
        restoreBandwidths();
        EXPECT_EQ(before, measureAndCheckFrameWidths()) << done;
        air.watcher.violations.clear();
    }

  private:
    std::mt19937_64 random;
    std::string done;
    RootAp low{air, kRoots[0], 6, {.ssid = "low", .bandwidth = 1}},
        high{air, kRoots[1], 36, {.ssid = "high", .bandwidth = 2}};
    // channel width to which each station has limited its receiver since it joined; 3: no limit
    std::array<u32, NETWORKS> said{3, 3, 3, 3};

    u32 randomBelow(u32 sides) { return u32(random() % sides); }
    Station &phone(u32 i) { return station(std::string("phone of ") + kNames[i]); }
    void logAndRunCommand(const char *device, const std::string &command)
    {
        done += std::string(device) + ' ' + command + '\n';
        set(device, command);
    }
    void runRandomAction()
    {
        const u32 i = randomBelow(NETWORKS), band = band_of(i);
        const std::string value = std::to_string(randomBelow(2));
        switch (randomBelow(11)) {
        case 0:
            return logAndRunCommand(kBss[i], "HtBw=" + value);
        case 1:
            return logAndRunCommand(kBss[i], "VhtBw=" + value);
        case 2:
            return logAndRunCommand(kBss[i], "HtExtcha=" + value);
        case 3:
            // setting the SSID restarts the BSSs of the band
            return logAndRunCommand(kBss[i], std::string("SSID=") + kNames[i]);
        case 4:
            done += std::string(kBss[i]) + " opens anew\n";
            close(kBss[i]);
            open(kBss[i]);
            return;
        case 5:
            done += std::string(kLinks[band]) + " opens anew\n";
            close(kLinks[band]);
            open(kLinks[band]);
            return;
        case 6:
            return logAndRunCommand(kBss[i], std::string("WirelessMode=") + (randomBelow(2) ? band ? "2" : "0"
                                                                             : band         ? "14"
                                                                                            : "9"));
        case 7:
            return logAndRunCommand(kLinks[band], "HtBw=" + value);
        case 8:
        case 9:
            return setRootApWidth(band, u8(randomBelow(band + 2)));
        default:
            if (!phone(i).joined())
                return;
            said[i] = band ? randomBelow(3) : randomBelow(2) ? 3 : 0;
            done += "phone of " + std::string(kNames[i]) + " hears " + std::to_string(said[i]) + '\n';
            phone(i).action(band ? Bytes{21, 2, u8(0x10 | said[i])} : Bytes{7, 0, u8(said[i] != 0)});
        }
    }
    void setRootApWidth(u32 band, u8 width)
    {
        done += std::string(band ? "high" : "low") + " is " + std::to_string(width) + '\n';
        (band ? high : low).changeNetwork({.ssid = band ? "high" : "low", .bandwidth = width});
    }
    void restoreBandwidths()
    {
        setRootApWidth(0, 1);
        setRootApWidth(1, 2);
        for (u32 i = 0; i < NETWORKS; i++) {
            logAndRunCommand(kBss[i], band_of(i) ? "WirelessMode=14" : "WirelessMode=9");
            logAndRunCommand(kBss[i], "HtBw=1");
            logAndRunCommand(kBss[i], "HtExtcha=1");
            if (band_of(i))
                logAndRunCommand(kBss[i], "VhtBw=1");
            phone(i).leaveSilently();
        }
        for (const char *device : kLinks) {
            close(device);
            open(device);
        }
        wait(10'000);
    }

    // Sends frames over each BSS and each client link, and expects that no frame is wider than its receiver supports.
    // Returns the largest frame width for each receiver: for a BSS its station and its multicast group, for a client
    // link its root access point.
    std::string measureAndCheckFrameWidths()
    {
        for (u32 i = 0; i < NETWORKS; i++)
            if (!phone(i).joined()) {
                said[i] = 3;
                EXPECT_TRUE(phone(i).join(kNames[i])) << done;
            }
        std::string all;
        std::map<Address, u32> announced, sent;
        air.tap = [&](const Frame &frame) {
            if (frame.kind() == BEACON) {
                const auto elements = std::span(frame.bytes).subspan(36);
                announced[frame.address(2)] = announcedWidth(frame.channel, element(elements, HT_OPERATION_ID),
                                                             element(elements, VHT_OPERATION_ID))
                                                  .bandwidth;
            } else if (frame.carriesData()) {
                u32 &widest = sent[frame.isGroupFrame() ? frame.address(2) : frame.address(1)];
                widest = std::max<u32>(widest, frame.rate.bandwidth);
            }
        };
        wait(250);
        for (u32 i = 0; i < NETWORKS; i++) {
            const Address to = phone(i).address(), bssid = stack(kBss[i]).address();
            sent.clear();
            stack(kBss[i]).send(to, "hello");
            stack(kBss[i]).send(kTelevision, "hello");
            wait(250);
            EXPECT_LE(sent[to], std::min(announced[bssid], said[i])) << "to the phone of " << kNames[i] << '\n' << done;
            EXPECT_LE(sent[bssid], announced[bssid]) << "to all of " << kNames[i] << '\n' << done;
            all += std::string(kNames[i]) + ' ' + std::to_string(sent[to]) + ' ' + std::to_string(sent[bssid]) + ' ';
        }
        for (u32 band = 0; band < 2; band++) {
            for (u32 s = 0; s < 200 && !isLinkAuthorized(band); s++)
                wait(100);
            sent.clear();
            stack(kLinks[band]).send(kRoots[band], "hello");
            wait(20);
            EXPECT_LE(sent[kRoots[band]], (band ? high : low).network().bandwidth) << kLinks[band] << '\n' << done;
            const RootAp::Client *link = (band ? high : low).client(stack(kLinks[band]).address());
            EXPECT_TRUE(link) << kLinks[band] << '\n' << done;
            const bool supports_40_mhz =
                link && !element(link->elements, 45).empty() && element(link->elements, 45)[0] & 0x02;
            EXPECT_LE(supports_40_mhz, qchip.state.bands[band].bandwidth > 0) << kLinks[band] << " promises it\n"
                                                                              << done;
            all += std::string(kLinks[band]) + ' ' + std::to_string(sent[kRoots[band]]) + ' ';
        }
        air.tap = nullptr;
        return all;
    }
    bool isLinkAuthorized(u32 band)
    {
        const RootAp::Client *link = (band ? high : low).client(stack(kLinks[band]).address());
        return link && link->talks;
    }
};

} // namespace

TEST(SweepBandwidth, FramesAreNeverWiderThanTheReceiverSupports)
{
    runScenarioSweep(300, 3, [](u64 seed) { const BandwidthScenario testbed(seed); });
}
