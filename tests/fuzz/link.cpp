// Two links of ours, one open and one guarded, with hosts behind them: what their root access points or anybody in
// their names may send, while they look around, join, and are in. Seeds: link.seeds
#include "tests/fuzz/fuzz_testbed.h"

#include "platform/air/handshake.h"
#include "platform/air/root_ap.h"

class LinkTestbed : public FuzzTestbed {
  public:
    LinkTestbed()
        : FuzzTestbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=high\nIEEE80211H=1\n"
                      "ApCliEnable=1;1\nApCliSsid=cafe;home\nApCliWirelessMode=9;14\nApCliAuthMode=OPEN;WPA2PSK\n"
                      "ApCliEncrypType=NONE;AES\nApCliWPAPSK1=" +
                          SECRET + "\nApCliPMFMFPC=0;1\nMACRepeaterEn=1\n",
                      {"vn0", "vn1", "apcli0", "apcli1"})
    {
        restoreConnections(false);
    }

    bool isUp(u32 which) const
    {
        const APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[which];
        return link.CtrlState == APCLI_LINK_CONNECTED &&
               pAd->MacTab.tr_entry[link.RootWcid].PortSecured == PORT_SECURED;
    }
    air::Address linkAddress(u32 which) const // of a link; behind these, of its repeater's first client
    {
        air::Address address;
        const u8 *from = pAd->ApCfg.ApCliTab[which & 1].wdev.if_addr;
        if (which & 2 && pAd->pRepeaterCliPool)
            for (u32 i = 0; i < MAX_REPT_CLI_NUM; i++)
                if (const REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[i];
                    client.CliInUse && client.wdev == &pAd->ApCfg.ApCliTab[which & 1].wdev)
                    from = client.FakeMac;
        std::copy_n(from, address.size(), address.begin());
        return address;
    }

    // Both ways, and what is for all.
    bool exchangeTestFrames(u32 which)
    {
        air::RootAp &root = *roots[which];
        const std::string device = which ? "apcli1" : "apcli0";
        root.receivedMessages(), board.kernel.takeReceivedFrames(device);
        board.kernel.send(device, air::buildEthernetFrame(root.address(), linkAddress(which), "up"));
        root.sendMessage(linkAddress(which), "down");
        root.sendMessage(air::BROADCAST_ADDRESS, "to all");
        board.kernel.run(20'000);
        return !root.receivedMessages().empty() && board.kernel.takeReceivedFrames(device).size() >= 2;
    }
    // Where a link's band has gone, its access point goes, too. Then it is back soon, whatever has happened. Holds: the
    // guarded one was never gone.
    void restoreConnections(bool holds)
    {
        for (u32 i = 0; i < 2; i++) {
            air::RootAp &root = *roots[i];
            root.quirks = {};
            root.silent = false;
            if (!sound_beacons[i].empty())
                root.beacon = std::exchange(sound_beacons[i], {});
            root.managementFrames.clear(), root.refused.clear();
            for (u32 s = 0; !isUp(i) || !exchangeTestFrames(i); s++) {
                if (s == 200)
                    std::fprintf(stderr, "link %u: state %u, channel %u, its access point %u\n", i,
                                 u32(pAd->ApCfg.ApCliTab[i].CtrlState), pAd->ApCfg.ApCliTab[i].wdev.channel,
                                 root.channel);
                check(s < 200);
                check(i == 0 || s || !holds);
                root.scheduleChannelSwitch(pAd->ApCfg.ApCliTab[i].wdev.channel, 0,
                                           false); // with a beacon as it should be
                if (s % 20 == 10)                  // they may disagree about their keys
                    root.deauth(linkAddress(i)), root.removeAllClients();
                board.kernel.run(1'000'000);
            }
        }
    }

    // What the access point does of its own accord.
    void runRootApStep(const FuzzStep &step, std::span<const u8> content)
    {
        air::RootAp &root = *roots[step.where & 1];
        const air::Address to = linkAddress(step.where);
        root.quirks.silent_from = step.flags & 1 ? 1 + step.flags % 5 : 0xFF;
        root.quirks.wrong_mic_in = step.flags & 8 ? 3 : 0;
        root.quirks.refuses_authentication = step.flags & 0x10 ? step.sequence[0] : 0;
        root.quirks.refuses_association = step.flags & 0x20 ? step.sequence[0] : 0;
        root.quirks.answers_sa_queries = !(step.flags & 0x40);
        switch (step.kind % 8) {
        case 0:
            return root.deauth(to);
        case 1:
            return root.removeAllClients();
        case 2:
            return root.changeGroupKey();
        case 3:
            return root.restartFourWayHandshake(to);
        case 4:
            return root.startSaQuery(to);
        case 5:
            return void(root.sendAddbaRequest(to, step.sequence[0] % 8));
        case 6:
            root.silent = true;
            return;
        case 7: // its own beacon, with anything behind what it must have
            sound_beacons[step.where & 1] = root.beacon;
            root.beacon.resize(36);
            air::add(root.beacon, content.first(std::min<std::size_t>(content.size(), 1000)));
        }
    }

    // Any frame in somebody's name. Everything behind byte 24 is its content.
    void send(const FuzzStep &step, std::span<const u8> content, bool by_key)
    {
        air::RootAp &root = *roots[step.where & 1];
        const air::Address senders[4] = {root.address(), stranger.address(), linkAddress(step.where),
                                         bssidOf(step.where & 1)};
        const air::Address thirds[4] = {
            root.address(), {2, 0, 0, 0, 1, 1}, air::BROADCAST_ADDRESS, linkAddress(step.where ^ 2)};
        const air::Address to = step.where & 4 ? air::BROADCAST_ADDRESS : linkAddress(step.where);
        air::Frame frame{.bytes = {step.kind, step.flags, 0, 0}, .channel = root.channel};
        air::add(frame.bytes, to);
        air::add(frame.bytes, senders[by_key ? 0 : step.where >> 3 & 3]);
        air::add(frame.bytes, thirds[step.where >> 5 & 3]);
        air::add(frame.bytes, step.sequence);
        air::add(frame.bytes, content);
        if (by_key)
            root.sendCraftedFrame(to, std::move(frame));
        else
            air.send(stranger, std::move(frame));
    }

    static const std::string SECRET; // the key itself: hashing a passphrase takes longer than all the rest
    air::RootAp cafe{air, {2, 0, 0, 0, 0, 6}, 6, {.ssid = "cafe"}},
        home{air,
             {2, 0, 0, 0, 0, 0x36},
             36,
             {.ssid = "home", .passphrase = SECRET, .pmf_mode = air::Network::Pmf::Offered}};
    air::RootAp *const roots[2] = {&cafe, &home};
    air::Bytes sound_beacons[2]; // of who sends another one
    u64 unsettled_until = 0;     // while what its own access point did may still send the guarded link away
};
const std::string LinkTestbed::SECRET(64, '7');

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    runSteps<LinkTestbed>({data, size}, 500, [](LinkTestbed &lane, const FuzzStep &step, std::span<const u8> content) {
        enum { HAPPENS, BY_KEY, NEW_KEYS, FROM_BEHIND, LOOK_AROUND }; // all else is said by strangers
        const u32 what = step.who % 8;
        switch (what) {
        case HAPPENS:
            lane.runRootApStep(step, content);
            break;
        case BY_KEY:
            lane.send(step, content, true);
            break;
        case NEW_KEYS:
            lane.roots[1]->sendCraftedKeyFrame(lane.linkAddress(step.where | 1), u16(step.kind << 8 | step.flags),
                                               {content.begin(), content.end()});
            break;
        case FROM_BEHIND:
            lane.board.kernel.send(step.where & 1 ? "apcli1" : "apcli0", content);
            break;
        case LOOK_AROUND:
            lane.board.set(step.where & 1 ? "apcli1" : "apcli0", "ApCliAutoConnect=" + std::to_string(step.kind % 4));
            break;
        default:
            lane.send(step, content, false);
        }
        lane.wait(step.wait);
        // Nobody else sends the guarded one away. But anybody may tell it to follow to another channel.
        const u64 now = lane.board.chip().now();
        const bool fair = what <= LOOK_AROUND || step.kind == air::BEACON;
        if (fair)
            lane.unsettled_until = now + (what == LOOK_AROUND ? 60'000'000 : 6'000'000);
        lane.restoreConnections(now > lane.unsettled_until);
    });
    return 0;
}
