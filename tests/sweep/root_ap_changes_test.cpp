// A repeater on both bands, and root access points that change at random: they change their channel width, channel or
// keys, announce a channel switch that doesn't happen, stop sending, or forget their clients. After each change, the
// client link, a station of ours and a host behind the link must soon reach the root access point again. No frame may
// be wider than its receiver supports.
#include "tests/fixtures/child_process.h"
#include "tests/fixtures/root_ap_with_hosts.h"
#include "tests/sweep/sweep.h"

#include <gtest/gtest.h>

#include <random>

using namespace air;

namespace {

constexpr u8 HT_CAPABILITIES_ID = 45, HT_OPERATION_ID = 61, VHT_OPERATION_ID = 192;

// One of our bands, and the root access point that its client link joins.
struct Side {
    const char *bss, *ssid; // device and SSID of the BSS that the station joins: the second one of its band
    std::vector<u8> channels;
    u8 width;
    RootApWithHosts there;
    Station &phone;
    u64 changed = 0; // µs: when the root access point last reduced its channel width
    Endpoint caller{.address = phone.address(), .ip = {192, 168, 7, 50}};

    Address rootApAddress() const { return there.ap.address(); }
};

class RootApScenario : public Testbed {
  public:
    explicit RootApScenario(u64 seed)
        : Testbed("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID1=a\nSSID2=b\nSSID3=c\n"
                  "SSID4=d\nHT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\n"
                  "CountryRegionABand=7\nMACRepeaterEn=1\nApCliEnable=1;1\nApCliSsid=north;south\n"
                  "ApCliWirelessMode=9;14\nApCliAuthMode=WPA2PSK;WPA2PSK\nApCliEncrypType=AES;AES\n"
                  "ApCliWPAPSK=open sesame\nApCliWPAPSK1=open barley\n"),
          random(seed)
    {
        air.tap = [this](const Frame &frame) { checkFrameWidth(frame); };
        for (const char *device : {"vn0", "vn1", "vn2", "vn3", "apcli0", "apcli1"})
            EXPECT_EQ(0, open(device));
        for (Side &side : sides)
            side.phone.behaviour.follows = true;
        expectRootApReachable(10);
    }

    ~RootApScenario() { air.tap = nullptr; }

    void runRandomEvents(u32 rounds)
    {
        std::vector<std::pair<u32, u32>> deeds;
        for (u32 i = 0; i < 2 * kActionCount * rounds; i++)
            deeds.emplace_back(i % 2, i / 2 % kActionCount);
        std::ranges::shuffle(deeds, random);
        for (const auto &[band, deed] : deeds) {
            const u64 check_s = runRootApEvent(sides[band], deed);
            wait(random() % 2 ? 100 : 3000);
            expectRootApReachable(30 + check_s);
            if (failed_since_fork())
                return;
        }
    }

  private:
    static constexpr u32 kActionCount = 10;

    void setRootApWidth(Side &side, u8 width)
    {
        Network next = side.there.ap.network();
        if (width < next.bandwidth)
            side.changed = kern::now_us();
        next.bandwidth = width;
        event_log += "width " + std::to_string(width);
        side.there.ap.changeNetwork(next);
    }
    // Switches the root access point to another channel. If the new channel may have radar, the root access point stays
    // silent for its CAC. Returns the additional time that the link may need to connect, in seconds.
    u64 moveRootAp(Side &side)
    {
        RootAp &ap = side.there.ap;
        u8 to = ap.channel;
        while (to == ap.channel)
            to = side.channels[random() % side.channels.size()];
        event_log += "moves to " + std::to_string(to);
        ap.scheduleChannelSwitch(to, 5);
        if (to < 52 || to > 144)
            return 0;
        while (ap.channel != to)
            wait(10);
        ap.silent = true; // CAC of the root access point
        wait(60'000);
        ap.silent = false;
        return 10;
    }
    u64 runRootApEvent(Side &side, u32 deed)
    {
        RootAp &ap = side.there.ap;
        event_log += std::string("\n") + side.there.device + ": ";
        switch (deed) {
        case 0:
            setRootApWidth(side, 0);
            return 0;
        case 1:
            setRootApWidth(side, 1);
            return 0;
        case 2:
            setRootApWidth(side, side.width);
            return 0;
        case 3:
        case 4:
            return moveRootAp(side);
        case 5: {
            const u8 here = ap.channel;
            event_log += "takes a move back";
            ap.scheduleChannelSwitch(side.channels[here == side.channels[0]], 5);
            wait(250);
            ap.scheduleChannelSwitch(here, 0, false);
            // Our band has followed the announcement. When it returns to the old channel, it may need a CAC there. The
            // root access point's beacons end this CAC early, but only if its channel is at least as wide as ours.
            return 80;
        }
        case 6:
            event_log += "is silent";
            ap.silent = true;
            wait(20'000);
            ap.silent = false;
            return 0;
        case 7:
            event_log += "forgets all";
            ap.removeAllClients();
            return 0;
        case 8:
            event_log += "has a new group key";
            ap.changeGroupKey();
            return 0;
        default:
            event_log += "has new keys for all";
            for (const auto &[who, client] : std::map(ap.clients))
                if (client.talks)
                    ap.restartFourWayHandshake(who);
            return 0;
        }
    }

    void checkFrameWidth(const Frame &frame)
    {
        const Address to = frame.address(1), from = frame.address(2);
        // The sender's radio width is unknown for stations, and for beacons and probe responses of root access points.
        if (!frame.tuned)
            return;
        if (frame.kind() == BEACON) {
            const auto elements = std::span(frame.bytes).subspan(36);
            announced[from] =
                announcedWidth(frame.channel, element(elements, HT_OPERATION_ID), element(elements, VHT_OPERATION_ID))
                    .bandwidth;
            EXPECT_LE(announced[from], frame.tuned.bandwidth) << name(from) << " promises it" << event_log;
        }
        if (!frame.carriesData())
            return;
        u32 hears = frame.tuned.bandwidth;
        if (announced.contains(from))
            hears = announced[from];
        for (const Side &side : sides)
            // after 300 ms, beacons have announced the new width
            if (to == side.rootApAddress() && kern::now_us() - side.changed > 300'000)
                hears = side.there.ap.network().bandwidth;
        EXPECT_LE(frame.rate.bandwidth, hears) << name(from) << " to " << name(to) << event_log;
    }

    // Sends a frame to the root access point from the link, and ARP requests from a host behind the link and from a
    // station. Returns the names of those whose frame or ARP reply did not arrive.
    std::string findUnreachable(Side &side)
    {
        RootApWithHosts &there = side.there;
        Stack link = stack(there.device), bss = stack(side.bss);
        if (!side.phone.joined())
            side.phone.startJoin(side.ssid);
        there.ap.receivedMessages(), link.takeReceivedFrames(), bss.takeReceivedFrames(),
            side.phone.takeReceivedFrames();

        link.send(side.rootApAddress(), "hello");
        there.sendArpRequest(*this, there.hosts[0]);
        side.phone.send(buildArpFrame(1, side.caller, there.server));
        std::string mute;
        bool host_hears = false, phone_hears = false;
        for (u32 i = 0; i < 3; i++) {
            wait(5);
            for (const Bytes &frame : bss.takeReceivedFrames())
                link.send(frame);
            for (const Bytes &frame : link.takeReceivedFrames()) {
                host_hears |= std::equal(frame.begin(), frame.begin() + 6, there.hosts[0].address.begin());
                bss.send(frame);
            }
        }
        for (const Bytes &frame : side.phone.takeReceivedFrames())
            phone_hears |= getNet16(frame, 12) == ARP && frame[0] == side.caller.address[0];
        const Texts receivedMessages = there.ap.receivedMessages();
        if (std::ranges::find(receivedMessages, "hello") == receivedMessages.end())
            mute += " link";
        if (!host_hears)
            mute += " host";
        if (!phone_hears)
            mute += " phone";
        return mute;
    }
    void expectRootApReachable(u64 patience_s)
    {
        for (Side &side : sides) {
            std::string mute = findUnreachable(side);
            for (u64 s = 0; s < patience_s && !mute.empty(); s++) {
                wait(1000);
                mute = findUnreachable(side);
            }
            EXPECT_EQ("", mute) << "over " << side.there.device << event_log;
            const RootAp::Client *link = side.there.ap.client(stack(side.there.device).address());
            const auto ht = link ? element(link->elements, HT_CAPABILITIES_ID) : std::span<const u8>{};
            const u32 band = &side != sides;
            EXPECT_LE(!ht.empty() && ht[0] & 0x02, qchip.state.bands[band].bandwidth > 0)
                << side.there.device << " promises it" << event_log;
        }
    }

    std::mt19937_64 random;
    std::string event_log;
    std::map<Address, u32> announced;
    Side sides[2] = {{"vn1",
                      "b",
                      {6, 1, 11},
                      1,
                      {air, "apcli0", 0, 6, {.ssid = "north", .passphrase = "open sesame", .bandwidth = 1}},
                      station("phone")},
                     {"vn3",
                      "d",
                      {36, 149, 52, 100, 44},
                      2,
                      {air, "apcli1", 1, 36, {.ssid = "south", .passphrase = "open barley", .bandwidth = 2}},
                      station("tablet")}};
};

} // namespace

TEST(SweepLinks, LinkRecoversAfterRootApChanges)
{
    runScenarioSweep(300, 3, [](u64 seed) { RootApScenario(seed).runRandomEvents(1); });
}
