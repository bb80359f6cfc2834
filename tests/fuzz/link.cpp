// Fuzzes two client links, one to an open network and one to a WPA2 network, with hosts behind them. Frames come from
// the hosts, from the root access points, or from another device with its own or a forged address, while the links
// scan, join and are connected. Seeds: link.seeds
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
    // Returns the address of link 0 or 1. With 2 added to the index: the address of one of the link's repeater clients,
    // if there is one.
    air::Address linkAddress(u32 which) const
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

    // True: the link passes unicast frames in both directions, and broadcasts of its root access point.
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
    // Waits until both links work again. If a link's band has switched to another channel, the link's root access point
    // switches, too. "holds": the WPA2 link must not have been interrupted.
    void restoreConnections(bool holds)
    {
        for (u32 i = 0; i < 2; i++) {
            air::RootAp &root = *roots[i];
            root.quirks = {};
            root.silent = false;
            if (!original_beacons[i].empty())
                root.beacon = std::exchange(original_beacons[i], {});
            root.managementFrames.clear(), root.refused.clear();
            for (u32 s = 0; !isUp(i) || !exchangeTestFrames(i); s++) {
                if (s == 200)
                    std::fprintf(stderr, "link %u: state %u, channel %u, its access point %u\n", i,
                                 u32(pAd->ApCfg.ApCliTab[i].CtrlState), pAd->ApCfg.ApCliTab[i].wdev.channel,
                                 root.channel);
                check(s < 200);
                check(i == 0 || s || !holds);
                root.scheduleChannelSwitch(pAd->ApCfg.ApCliTab[i].wdev.channel, 0,
                                           false); // the switch also restores the correct channel in the beacon
                // Link and root access point may have different keys. A new association gives them the same keys again.
                if (s % 20 == 10)
                    root.deauth(linkAddress(i)), root.removeAllClients();
                board.kernel.run(1'000'000);
            }
        }
    }

    // Lets the root access point itself act: it removes clients, changes the group key, starts handshakes, SA queries
    // or block-ack sessions, falls silent, or changes its beacon.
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
        case 7: // sends its beacon with the step's content behind the mandatory fields
            original_beacons[step.where & 1] = root.beacon;
            root.beacon.resize(36);
            air::add(root.beacon, content.first(std::min<std::size_t>(content.size(), 1000)));
        }
    }

    // Sends any frame with the address of the root access point or of another device. "content" follows the header of
    // 24 bytes.
    void send(const FuzzStep &step, std::span<const u8> content, bool by_key)
    {
        air::RootAp &root = *roots[step.where & 1];
        const air::Address senders[4] = {root.address(), foreign_sta.address(), linkAddress(step.where),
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
            air.send(foreign_sta, std::move(frame));
    }

    // The key itself as 64 digits: hashing a passphrase would take longer than everything else here.
    static const std::string SECRET;
    air::RootAp cafe{air, {2, 0, 0, 0, 0, 6}, 6, {.ssid = "cafe"}},
        home{air,
             {2, 0, 0, 0, 0, 0x36},
             36,
             {.ssid = "home", .passphrase = SECRET, .pmf_mode = air::Network::Pmf::Offered}};
    air::RootAp *const roots[2] = {&cafe, &home};
    // original beacon of each root access point that sends a changed beacon now; otherwise empty
    air::Bytes original_beacons[2];
    // µs: until then, an earlier action of the root access point may still interrupt the WPA2 link
    u64 unsettled_until = 0;
};
const std::string LinkTestbed::SECRET(64, '7');

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    runSteps<LinkTestbed>({data, size}, 500, [](LinkTestbed &lane, const FuzzStep &step, std::span<const u8> content) {
        // Kinds of steps. The kinds 5 to 7 send a frame of another device, with its own or a forged address.
        enum { ROOT_AP_ACTS, BY_KEY, NEW_KEYS, FROM_HOST, START_SCAN };
        const u32 what = step.who % 8;
        switch (what) {
        case ROOT_AP_ACTS:
            lane.runRootApStep(step, content);
            break;
        case BY_KEY:
            lane.send(step, content, true);
            break;
        case NEW_KEYS:
            lane.roots[1]->sendCraftedKeyFrame(lane.linkAddress(step.where | 1), u16(step.kind << 8 | step.flags),
                                               {content.begin(), content.end()});
            break;
        case FROM_HOST:
            lane.board.kernel.send(step.where & 1 ? "apcli1" : "apcli0", content);
            break;
        case START_SCAN:
            lane.board.set(step.where & 1 ? "apcli1" : "apcli0", "ApCliAutoConnect=" + std::to_string(step.kind % 4));
            break;
        default:
            lane.send(step, content, false);
        }
        lane.wait(step.wait);
        // Frames of other devices must not interrupt the WPA2 link. Beacons may do so: they are not protected, and may
        // announce a channel switch.
        const u64 now = lane.board.chip().now();
        const bool may_interrupt_link = what <= START_SCAN || step.kind == air::BEACON;
        if (may_interrupt_link)
            lane.unsettled_until = now + (what == START_SCAN ? 60'000'000 : 6'000'000);
        lane.restoreConnections(now > lane.unsettled_until);
    });
    return 0;
}
