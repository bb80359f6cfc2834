#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/bytes.h"

#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/udp_checksum.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

#include "platform/air/frame.h"
#include "platform/air/packets.h"

#include <gtest/gtest.h>

#include <functional>
#include <numeric>

// MAC addresses. "own" is the client link, "host" and "other_host" are hosts behind the link, and "peer" is a device
// behind the root access point.
static const Bytes own = parseHex("0E 00 00 00 00 01"), host = parseHex("02 00 00 00 00 0A"),
                   peer = parseHex("02 00 00 00 00 0F"), broadcast_address = parseHex("FF FF FF FF FF FF"),
                   other_host = parseHex("02 00 00 00 00 0B");

static Bytes be16_of(std::size_t value) { return {u8(value >> 8), u8(value)}; }

static Bytes make_arp_frame(const Bytes &to, const Bytes &from, const char *opcode, const Bytes &from_ip,
                            const Bytes &target, const Bytes &target_ip)
{
    return to + from + parseHex("0806 0001 0800 06 04") + parseHex(opcode) + from + from_ip + target + target_ip;
}

static Bytes make_ipv4_frame(const Bytes &to, const Bytes &from, const Bytes &source, const Bytes &dest,
                             const Bytes &datagram, const char *fragment = "0000", u8 protocol = 17,
                             const Bytes &options = {})
{
    const Bytes start = {u8(0x45 + options.size() / 4), 0}, middle = {64, protocol, 0, 0};
    return to + from + parseHex("0800") + start + be16_of(20 + options.size() + datagram.size()) + parseHex("0001") +
           parseHex(fragment) + middle + source + dest + options + datagram;
}

static Bytes make_dhcp_datagram(const char *ports, const char *flags, const Bytes &client, const Bytes &options)
{
    const Bytes message = parseHex("01 01 06 00 12345678 0000") + parseHex(flags) + Bytes(16) + client +
                          Bytes(10 + 192) + parseHex("63825363") + options;
    return parseHex(ports) + be16_of(8 + message.size()) + parseHex("BEEF") + message;
}

static Bytes make_pppoe_frame(const Bytes &to, const Bytes &from, const char *code, const char *session,
                              const Bytes &tags)
{
    return to + from + parseHex("8863 11") + parseHex(code) + parseHex(session) + be16_of(tags.size()) + tags;
}

static const Bytes host6 = parseHex("FE80000000000000 00000000000000AA"),
                   peer6 = parseHex("FE80000000000000 00000000000000FF");

static Bytes make_ipv6_frame(const Bytes &to, const Bytes &from, const Bytes &source, const Bytes &dest, u8 next,
                             const Bytes &payload)
{
    return to + from + parseHex("86DD 60000000") + be16_of(payload.size()) + Bytes{next, 255} + source + dest + payload;
}
static Bytes make_neighbor_solicitation(const Bytes &target, const Bytes &link_addr)
{
    return parseHex("87 00 1234 00000000") + target + parseHex("0E 01 000000000000 01 01") + link_addr;
}

struct MacAddressTranslation : testing::Test {
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    REPT_CLI_ENTRY client_pool[MAX_REPT_CLI_NUM] = {};
    const u32 empty = u32(board.kernel.ledger().packets);

    MacAddressTranslation()
    {
        APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[0];
        std::ranges::copy(own, link.wdev.if_addr);
        link.wdev.if_dev = board.kernel.addDevice("apcli0");
        MATEngineInit(pAd);
    }
    ~MacAddressTranslation()
    {
        EXPECT_EQ(empty, board.kernel.ledger().packets);
        MATEngineExit(pAd);
        MATEngineExit(pAd);
    }

    static NDIS_PACKET *makePacketWithRoom(const Bytes &frame, u32 room)
    {
        NDIS_PACKET *pkt = kern::packet_alloc(u32(frame.size()) + room);
        std::ranges::copy(frame, packet_put(pkt, u32(frame.size())));
        return pkt;
    }
    Bytes freePacketAndGetFrame(NDIS_PACKET *pkt)
    {
        const Bytes frame(pkt->data, pkt->data + pkt->len);
        VSMPFreeNdisPacket(pAd, pkt);
        return frame;
    }
    // translateTxFrame() returns a frame as the link sends it to the root access point. translateRxFrame() returns a
    // received frame as the hosts behind the link get it.
    Bytes translateTxFrame(const Bytes &frame, u32 if_index = 0, u32 room = 0)
    {
        NDIS_PACKET *pkt = makePacketWithRoom(frame, room);
        if (NDIS_PACKET *copy = MATEngineTxHandle(pAd, pkt, if_index)) {
            EXPECT_EQ(frame, freePacketAndGetFrame(pkt)) << "a copy was sent, and the packet changed as well";
            pkt = copy;
        }
        return freePacketAndGetFrame(pkt);
    }
    Bytes translateRxFrame(const Bytes &frame, u8 wcid = 0)
    {
        NDIS_PACKET *pkt = makePacketWithRoom(frame, 0);
        packet_control_block(pkt).wcid = wcid;
        MATEngineRxHandle(pAd, pkt);
        return freePacketAndGetFrame(pkt);
    }
    static Bytes receiverAddressOf(const Bytes &frame) { return {frame.begin(), frame.begin() + ADDR_LEN}; }
    static bool udp_checksum_holds(const Bytes &frame)
    {
        constexpr u32 addresses_at = 26, udp_at = 34, length_at = udp_at + 4;
        constexpr u8 udp = 17;
        air::Ip from, to;
        std::copy_n(&frame[addresses_at], from.size(), from.begin());
        std::copy_n(&frame[addresses_at + from.size()], to.size(), to.begin());
        return air::transportChecksum(from, to, udp,
                                      std::span(frame).subspan(udp_at, air::getNet16(frame, length_at))) == 0;
    }
};

static const Bytes host_ip = {10, 0, 0, 10}, peer_ip = {10, 0, 0, 15}, zero_address = Bytes(6);

TEST_F(MacAddressTranslation, Ipv4AndArpRepliesReachTheirHost)
{
    EXPECT_EQ(broadcast_address,
              receiverAddressOf(translateRxFrame(make_ipv4_frame(own, peer, peer_ip, host_ip, Bytes(8)))))
        << "nobody knows it yet";
    EXPECT_EQ(make_arp_frame(broadcast_address, host, "0001", host_ip, zero_address, peer_ip).size(),
              translateTxFrame(make_arp_frame(broadcast_address, host, "0001", host_ip, zero_address, peer_ip)).size());
    Bytes asked = translateTxFrame(make_arp_frame(broadcast_address, host, "0001", host_ip, zero_address, peer_ip));
    EXPECT_EQ(own, Bytes(&asked[22], &asked[28]));
    EXPECT_EQ(make_arp_frame(host, peer, "0002", peer_ip, host, host_ip),
              translateRxFrame(make_arp_frame(own, peer, "0002", peer_ip, own, host_ip)));
    EXPECT_EQ(broadcast_address,
              receiverAddressOf(translateRxFrame(make_arp_frame(own, peer, "0001", peer_ip, zero_address, host_ip))));
    EXPECT_EQ(host, receiverAddressOf(translateRxFrame(make_ipv4_frame(own, peer, peer_ip, host_ip, Bytes(8)))));
    EXPECT_EQ(parseHex("01005E010203"),
              receiverAddressOf(translateRxFrame(make_ipv4_frame(own, peer, peer_ip, {239, 129, 2, 3}, Bytes(8)))));
    EXPECT_EQ(broadcast_address,
              receiverAddressOf(translateRxFrame(make_ipv4_frame(broadcast_address, peer, peer_ip, host_ip, Bytes(8)))))
        << "a group frame is for all";

    // The IP address now belongs to another host, whose frames carry a VLAN tag.
    Bytes tagged = make_ipv4_frame(peer, other_host, host_ip, peer_ip, Bytes(8));
    const Bytes tag = parseHex("8100 0007");
    tagged.insert(tagged.begin() + 12, tag.begin(), tag.end());
    EXPECT_EQ(tagged, translateTxFrame(tagged));
    EXPECT_EQ(other_host, receiverAddressOf(translateRxFrame(make_ipv4_frame(own, peer, peer_ip, host_ip, Bytes(8)))));
}

TEST_F(MacAddressTranslation, DhcpRequestAsksForABroadcastReply)
{
    const Bytes options = parseHex("00 35 01 01 3D 07 01") + host + parseHex("FF"), zero_ip(4);
    const auto request = [&](const char *flags, const char *fragment = "0000", const Bytes &ip_options = {}) {
        return make_ipv4_frame(broadcast_address, host, zero_ip, {255, 255, 255, 255},
                               make_dhcp_datagram("0044 0043", flags, host, options), fragment, 17, ip_options);
    };
    constexpr u32 udp = 34, flags_at = udp + 18, client_at = udp + 36;

    Bytes sent = translateTxFrame(request("0000"));
    EXPECT_EQ(parseHex("8000"), Bytes(&sent[flags_at], &sent[flags_at + 2]));
    EXPECT_EQ(host, Bytes(&sent[client_at], &sent[client_at + 6]));
    EXPECT_TRUE(udp_checksum_holds(sent));
    for (const Bytes &unchanged : {request("8000"), request("0000", "2000"), request("0000", "0010"),
                                   request("0000", "0000", parseHex("94040000"))})
        EXPECT_EQ(unchanged, translateTxFrame(unchanged));
}

// A DHCP request over a repeater client carries the client's own MAC address, so the server gives each host an IP
// address of its own. In the reply, the driver replaces this address by the host's again.
// A bridge may send a renewal over another link. This request, too, must carry the address of the repeater client: the
// server refuses a renewal with the host's own address.
TEST_F(MacAddressTranslation, DhcpRequestOfRepeaterClientCarriesItsOwnMacAddress)
{
    constexpr u8 wcid = 5;
    constexpr u32 flags_at = 34 + 18, client_at = 34 + 36, id_at = 34 + 8 + 240 + 4;
    const Bytes fake = parseHex("0E 00 00 00 00 0A"),
                options = parseHex("00 35 01 01 3D 07 01") + host + parseHex("FF");
    client_pool[0].CliInUse = client_pool[0].bValid = TRUE;
    std::ranges::copy(fake, client_pool[0].FakeMac);
    std::ranges::copy(host, client_pool[0].RealMac);
    pAd->pRepeaterCliPool = client_pool;
    pAd->ReptCliHash[0x0E ^ 0x0A] = &client_pool[0];
    REPT_MAP_ENTRY by_host{.pReptCliEntry = &client_pool[0]};
    pAd->ReptMapHash[std::accumulate(host.begin(), host.end(), u8(0), std::bit_xor<u8>())] = &by_host;
    pAd->ApCfg.RepeaterEnable = TRUE;
    static_cast<MAC_TABLE_ENTRY &>(pAd->MacTab.Content[wcid]) = {.EntryType = ENTRY_TYPE_REPEATER_CLI, .ReptCliIdx = 0};

    const Bytes request = make_ipv4_frame(broadcast_address, host, Bytes(4), {255, 255, 255, 255},
                                          make_dhcp_datagram("0044 0043", "0000", host, options)),
                answer = make_ipv4_frame(fake, peer, peer_ip, host_ip,
                                         make_dhcp_datagram("0043 0044", "0000", fake, options));
    for (const auto &[unicast, over] : {std::pair{0, MAT_REPEATER_CLIENT}, {1, MAT_REPEATER_CLIENT}, {1, 0u}}) {
        pAd->CommonCfg.DhcpUcEnable = u8(unicast);
        const Bytes sent = translateTxFrame(request, over);
        EXPECT_EQ(unicast && over ? 0x00 : 0x80, sent[flags_at]);
        EXPECT_EQ(fake, Bytes(&sent[client_at], &sent[client_at + 6]));
        EXPECT_EQ(fake, Bytes(&sent[id_at + 3], &sent[id_at + 9]));
        EXPECT_TRUE(udp_checksum_holds(sent));
    }
    for (const u8 from : {wcid, u8(0)}) {
        const Bytes translated = translateRxFrame(answer, from);
        EXPECT_EQ(host, Bytes(&translated[client_at], &translated[client_at + 6]));
        EXPECT_EQ(host, Bytes(&translated[id_at + 3], &translated[id_at + 9]))
            << "a client refuses what is for another name";
        EXPECT_TRUE(udp_checksum_holds(translated));
    }
    EXPECT_EQ(host, receiverAddressOf(
                        translateRxFrame(make_ipv4_frame(fake, peer, peer_ip, {239, 1, 2, 3}, Bytes(8)), wcid)));

    pAd->ApCfg.MACRepeaterOuiMode = 1; // repeater clients now use the MAC addresses of their hosts
    EXPECT_EQ(request, translateTxFrame(request, MAT_REPEATER_CLIENT));
    EXPECT_EQ(answer, translateRxFrame(answer, wcid)) << "the address is right as it came";
    pAd->pRepeaterCliPool = nullptr;
    pAd->ApCfg.RepeaterEnable = FALSE;
}

TEST_F(MacAddressTranslation, PppoeHostIsFoundByTagAndThenBySession)
{
    const Bytes service = parseHex("0101 0000"), ours = parseHex("0103 0006") + host;
    EXPECT_EQ(make_pppoe_frame(broadcast_address, host, "09", "0000", service + ours),
              translateTxFrame(make_pppoe_frame(broadcast_address, host, "09", "0000", service)));
    EXPECT_EQ(make_pppoe_frame(broadcast_address, host, "09", "0000", service + ours),
              translateTxFrame(make_pppoe_frame(broadcast_address, host, "09", "0000", service), 0, 10))
        << "in place, too";
    Bytes padded = make_pppoe_frame(broadcast_address, host, "09", "0000", service) + Bytes(36);
    EXPECT_EQ(make_pppoe_frame(broadcast_address, host, "09", "0000", service + ours) + Bytes(36),
              translateTxFrame(padded));
    EXPECT_EQ(make_pppoe_frame(host, peer, "07", "0000", service + service),
              translateRxFrame(make_pppoe_frame(own, peer, "07", "0000", service + ours + service)));

    const Bytes longer = parseHex("0103 0008") + host + parseHex("0102"), theirs = parseHex("0103 0006 010203040506");
    EXPECT_EQ(make_pppoe_frame(host, peer, "07", "0000", longer),
              translateRxFrame(make_pppoe_frame(own, peer, "07", "0000", longer)));
    EXPECT_EQ(make_pppoe_frame(broadcast_address, other_host, "09", "0000", theirs),
              translateTxFrame(make_pppoe_frame(broadcast_address, other_host, "09", "0000", theirs)));

    EXPECT_EQ(own, receiverAddressOf(translateRxFrame(make_pppoe_frame(own, peer, "A7", "0042", {}))));
    EXPECT_EQ(make_pppoe_frame(other_host, peer, "65", "0042", theirs),
              translateRxFrame(make_pppoe_frame(own, peer, "65", "0042", theirs)))
        << "the host's own tag stays, also if it is as long as ours";
    const Bytes data = own + peer + parseHex("8864 11 00 0042 0002 C021");
    EXPECT_EQ(other_host, receiverAddressOf(translateRxFrame(data)));
    EXPECT_EQ(own, receiverAddressOf(translateRxFrame(own + broadcast_address + parseHex("8864 11 00 0042 0002 C021"))))
        << "the session of another server";
    EXPECT_EQ(other_host, receiverAddressOf(translateRxFrame(make_pppoe_frame(own, peer, "A7", "0042", {}))));

    // The PPPoE server is now a host behind the link, and the client is a device behind the root access point.
    const Bytes cookie = parseHex("0104 0006") + peer;
    EXPECT_EQ(make_pppoe_frame(peer, host, "07", "0000", cookie),
              translateTxFrame(make_pppoe_frame(peer, host, "07", "0000", {})));
    EXPECT_EQ(make_pppoe_frame(host, peer, "19", "0000", {}),
              translateRxFrame(make_pppoe_frame(own, peer, "19", "0000", cookie)));
    translateTxFrame(make_pppoe_frame(peer, host, "65", "0007", cookie));
    EXPECT_EQ(host, receiverAddressOf(translateRxFrame(own + peer + parseHex("8864 11 00 0007 0002 C021"))));
}

TEST_F(MacAddressTranslation, Ipv6NeighborSolicitationCarriesTheLinksMacAddress)
{
    const auto checksum_holds = [](const Bytes &frame, u32 message_at) {
        const std::span<const u8> bytes(frame);
        const u32 len = u32(frame.size()) - message_at;
        return ones_complement_sum16(bytes.subspan(message_at),
                                     ones_complement_sum16(bytes.subspan(22, 32), len + 58)) == 0xFFFF;
    };
    const Bytes question = make_neighbor_solicitation(peer6, host), hop_by_hop = parseHex("3A 00 0104 00000000");
    for (const auto &[next, front] : {std::pair{u8(58), Bytes{}}, {u8(0), hop_by_hop}}) {
        const Bytes sent =
            translateTxFrame(make_ipv6_frame(broadcast_address, host, host6, peer6, next, front + question));
        EXPECT_EQ(own, Bytes(sent.end() - 6, sent.end()));
        EXPECT_TRUE(checksum_holds(sent, u32(54 + front.size())));
    }
    EXPECT_EQ(host, receiverAddressOf(translateRxFrame(
                        make_ipv6_frame(own, peer, peer6, host6, 58, parseHex("88 00 0000 60000000") + host6))));
    EXPECT_EQ(broadcast_address,
              receiverAddressOf(translateRxFrame(make_ipv6_frame(own, peer, peer6, peer6, 58, Bytes(8)))));
    EXPECT_EQ(parseHex("3333 FF000001"),
              receiverAddressOf(translateRxFrame(
                  make_ipv6_frame(own, peer, peer6, parseHex("FF02000000000000 00000001FF000001"), 58, Bytes(8)))));

    const Bytes unspecified(16);
    for (const Bytes &unchanged : {
             // duplicate address detection: the source address is still unspecified
             make_ipv6_frame(broadcast_address, host, unspecified, peer6, 58, question),
             make_ipv6_frame(broadcast_address, host, host6, peer6, 44,
                             parseHex("3A 00 0001 00000001") + question), // the first fragment of a solicitation
             make_ipv6_frame(broadcast_address, host, host6, peer6, 51,
                             // a solicitation with an authentication header
                             parseHex("3A 04 0000 00000001") + question),
             make_ipv6_frame(broadcast_address, host, host6, peer6, 58,
                             parseHex("80 00 1234 00000000")), // an echo request
             make_ipv6_frame(broadcast_address, host, host6, peer6, 58,
                             // a solicitation with an option of length 0
                             parseHex("87 00 1234 00000000") + peer6 + Bytes(8)),
         })
        EXPECT_EQ(unchanged, translateTxFrame(unchanged));
}

// All IP addresses of this test belong to one bucket of the table. In a full bucket, a new entry replaces the entry
// that was not used for the longest time.
TEST_F(MacAddressTranslation, LeastRecentlyUsedHostIsReplacedAndUnusedHostsExpire)
{
    const auto speak = [&](u32 n) {
        translateTxFrame(make_ipv4_frame(peer, host, {1, 1, u8(n), u8(n)}, peer_ip, Bytes(8), "0000", 6));
    };
    const auto known = [&](u32 n) {
        return receiverAddressOf(
                   translateRxFrame(make_ipv4_frame(own, peer, peer_ip, {1, 1, u8(n), u8(n)}, Bytes(8)))) == host;
    };
    speak(0);
    board.kernel.run(20'000); // two ticks
    const std::size_t before = board.kernel.ledger().blocks;
    for (u32 n = 1; n < 64; n++)
        speak(n);
    board.kernel.run(20'000);
    EXPECT_TRUE(known(0)) << "and lives on by that";
    const std::size_t full = board.kernel.ledger().blocks;
    EXPECT_GT(full, before);
    for (u32 n = 64; n < 70; n++)
        speak(n);
    EXPECT_EQ(full, board.kernel.ledger().blocks);
    EXPECT_TRUE(known(0));
    EXPECT_TRUE(known(69));

    board.kernel.run(200'000'000);
    EXPECT_TRUE(known(0));
    board.kernel.run(150'000'000);
    speak(99);
    EXPECT_TRUE(known(0));
    EXPECT_FALSE(known(69)) << "nobody asked for it within five minutes";
}

TEST_F(MacAddressTranslation, TruncatedFrameIsNotReadPastItsEnd)
{
    const Bytes options = parseHex("3D 07 01") + host + parseHex("FF");
    for (const Bytes &frame :
         {make_arp_frame(own, host, "0001", host_ip, own, peer_ip),
          make_ipv4_frame(own, host, host_ip, peer_ip, make_dhcp_datagram("0044 0043", "0000", host, options)),
          make_ipv4_frame(own, host, host_ip, peer_ip, make_dhcp_datagram("0043 0044", "0000", host, options)),
          make_pppoe_frame(own, host, "09", "0000", parseHex("0101 0000 0103 0002 0102")),
          make_pppoe_frame(own, host, "65", "0001", parseHex("0103")),
          make_ipv6_frame(own, host, host6, peer6, 58, make_neighbor_solicitation(peer6, host))})
        for (std::size_t len = 0; len < frame.size(); len++) {
            const Bytes cut(frame.begin(), frame.begin() + std::ptrdiff_t(len));
            const Bytes sent = translateTxFrame(cut), received = translateRxFrame(cut);
            EXPECT_LE(cut.size(), sent.size());
            EXPECT_GE(cut.size(), received.size());
        }
}

TEST_F(MacAddressTranslation, FramesPassUntranslatedWhenTableAllocationFails)
{
    MATEngineExit(pAd);
    const Bytes question = make_arp_frame(broadcast_address, host, "0001", host_ip, zero_address, peer_ip);
    const std::size_t before = board.kernel.ledger().blocks;
    u32 failed = 0;
    do {
        board.kernel.faults.allocation = ++failed;
        MATEngineInit(pAd);
        board.kernel.faults.allocation = 0;
        if (pAd->MatCfg.status == MAT_ENGINE_STAT_INITED)
            break;
        EXPECT_EQ(question, translateTxFrame(question));
        EXPECT_EQ(before, board.kernel.ledger().blocks) << failed;
    } while (failed < 20);
    EXPECT_EQ(7u, failed);
    EXPECT_NE(question, translateTxFrame(question));
}
