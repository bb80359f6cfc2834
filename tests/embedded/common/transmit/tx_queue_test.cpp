// The software transmit queues: which packets they accept, in which order they send them, and how frames are
// fragmented.
#include "tests/fixtures/ring_board.h"
#include "tests/fixtures/station.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"

#include <gtest/gtest.h>

#include <numeric>

using Bytes = std::vector<u8>;

struct TxQueue : testing::Test {
    static constexpr u8 STATION = RingBoard::STATION, OTHER = 2, GROUP = 120;

    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
    WDEV &wdev = board.bss.wdev;
    TR_ENTRY &tr = pAd->MacTab.tr_entry[STATION];
    const u32 packets = board.packetsAlive();

    TxQueue()
    {
        for (ListLink &head : pAd->IpAssembleHead)
            list_init(&head);
        wdev.wdev_type = WDEV_TYPE_AP;
        wdev.func_dev = &board.bss;
        wdev.wdev_hard_tx = APHardTransmit;
        std::fill_n(wdev.bssid, 6, u8(4));
        add_test_station(pAd, STATION);
        add_test_station(pAd, OTHER, 6);
        TR_ENTRY &group = pAd->MacTab.tr_entry[GROUP];
        group = {
            .EntryType = ENTRY_CAT_MCAST, .wdev = &wdev, .wcid = GROUP, .PortSecured = PORT_SECURED, .enq_cap = TRUE};
        wpf_config_init(pAd);
        wpf_init(pAd);
        wlan_operate_set_frag_thld(&wdev, 2346);
    }
    ~TxQueue() override
    {
        vsmp_tx_swq_exit(pAd, WCID_NONE);
        EXPECT_EQ(packets, board.packetsAlive());
    }

    NDIS_PACKET *packet(const Bytes &frame, u8 wcid = STATION)
    {
        NDIS_PACKET *pkt;
        EXPECT_EQ(0, VSMPAllocateNdisPacket(pAd, &pkt, frame.data(), u32(frame.size()), nullptr, 0));
        packet_control_block(pkt).wcid = wcid;
        return pkt;
    }
    bool enqueueTestPacket(u8 qidx, TR_ENTRY &peer)
    {
        NDIS_PACKET *pkt = packet(station_frame(60, qidx), peer.wcid);
        packet_control_block(pkt).fragments = 1;
        packet_control_block(pkt).wdev_idx = u8(peer.wdev->wdev_idx);
        if (vsmp_enq_req(pAd, pkt, qidx, &peer, FALSE, nullptr))
            return true;
        VSMPFreeNdisPacket(pAd, pkt);
        return false;
    }
    std::vector<chip::DataPath::Kept> sendQueuedPackets()
    {
        dequeue_all_tx_queues(pAd);
        board.runRings();
        auto sent = std::move(board.card.data->sent);
        board.card.data->sent.clear();
        return sent;
    }
};

TEST_F(TxQueue, FullQueueRefusesPackets)
{
    u32 taken = 0;
    while (enqueueTestPacket(QID_BE, tr))
        taken++;
    EXPECT_EQ(512u, taken) << "the order has no more places";
    EXPECT_TRUE(enqueueTestPacket(QID_BK, tr)) << "513 in all, but few of this kind";
    EXPECT_FALSE(enqueueTestPacket(QID_BE, pAd->MacTab.tr_entry[OTHER]));
    vsmp_tx_swq_exit(pAd, STATION);
    EXPECT_EQ(packets, board.packetsAlive());
    EXPECT_EQ(0u, tr.QueuedPktNum);
    EXPECT_EQ(0u, sendQueuedPackets().size()) << "only places are left, and they are given up";
    EXPECT_TRUE(enqueueTestPacket(QID_BE, tr));

    tr.enq_cap = FALSE;
    EXPECT_FALSE(enqueueTestPacket(QID_BE, tr));
    PacketList list{};
    packet_list_append(&list, packet(station_frame(60)));
    EXPECT_FALSE(vsmp_enq_req(pAd, nullptr, QID_BE, &tr, FALSE, &list));
    EXPECT_EQ(1u, list.Number) << "still the caller's";
    VSMPFreeNdisPacket(pAd, packet_list_remove_head(&list));
    EXPECT_FALSE(vsmp_tx_swq_exit(pAd, 200));
}

TEST_F(TxQueue, VoiceIsSentFirstAndBestEffortLast)
{
    for (const u8 qidx : {QID_BE, QID_VI, QID_BK, QID_VO, QID_BE, QID_VO})
        EXPECT_TRUE(enqueueTestPacket(qidx, qidx == QID_BK ? pAd->MacTab.tr_entry[OTHER] : tr));
    flags_set(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    EXPECT_EQ(0u, sendQueuedPackets().size());
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    Bytes order;
    for (const auto &sent : sendQueuedPackets())
        order.push_back(sent.frame.back());
    EXPECT_EQ((Bytes{QID_VO, QID_VO, QID_VI, QID_BK, QID_BE, QID_BE}), order);
}

TEST_F(TxQueue, DroppedPacketIsLoggedWithItsReason)
{
    const u32 level = DebugLevel;
    DebugLevel = LOG_INFO;
    const Bytes whole = station_frame(60);
    Bytes eapol = whole;
    eapol[13] = 0x8E;
    const struct {
        const char *what;
        Bytes frame;
        u8 wcid;
        bool open;
        int reason; // drop reason in the log; -1: the packet is queued
    } cases[] = {
        {"", whole, STATION, true, -1},
        {"a header alone", station_frame(14), STATION, true, 1},
        {"nobody", whole, 200, true, 2},
        {"somebody who left", whole, 77, true, 2},
        {"no LLC", Bytes(60, 2), STATION, true, 5},
        {"a closed port", whole, STATION, false, 6},
        {"its way in", eapol, STATION, false, -1},
    };
    for (const auto &c : cases) {
        tr.PortSecured = c.open ? PORT_SECURED : PORT_NOT_SECURED;
        const std::string text = "drop_reason=" + std::to_string(c.reason) + "!";
        const auto before = board.kernel.countLogged(text);
        EXPECT_EQ(c.reason < 0, APSendPacket(pAd, packet(c.frame, c.wcid))) << c.what;
        EXPECT_EQ(c.reason >= 0, board.kernel.countLogged(text) > before) << c.what;
    }
    DebugLevel = level;
    EXPECT_EQ(2u, sendQueuedPackets().size());
}

// Unicast frames above the fragmentation threshold are sent as fragments, which the receiver can join again. Group
// frames, and frames to a station with a block-ack session, are not fragmented.
TEST_F(TxQueue, LongFramesAreFragmentedAndGroupFramesAreNot)
{
    wlan_operate_set_frag_thld(&wdev, 1000);
    const Bytes frame = station_frame(2000, 0x33);
    Bytes body;
    const auto join = [&] {
        ASSERT_TRUE(APSendPacket(pAd, packet(frame)));
        const auto pieces = sendQueuedPackets();
        ASSERT_EQ(3u, pieces.size());
        body.clear();
        for (u32 i = 0; i < pieces.size(); i++) {
            const Bytes &piece = pieces[i].frame;
            EXPECT_TRUE(i == 2 || piece.size() == 996) << "with its FCS";
            EXPECT_EQ(i < 2, bool(piece[1] & 4)) << "more fragments";
            EXPECT_EQ(i, piece[22] & 0xFu);
            EXPECT_NE(0, piece[2] | piece[3]);
            body.insert(body.end(), piece.begin() + 24, piece.end());
        }
    };
    Bytes expected = {0xAA, 0xAA, 3, 0, 0, 0};
    expected.insert(expected.end(), frame.begin() + 12, frame.end());
    join();
    EXPECT_EQ(expected, body);

    // The chip can compute the TKIP MIC only for whole frames, so the driver adds it to fragmented ones.
    SEC_CONFIG &sec = board.station.SecConfig;
    sec.PairwiseCipher = CIPHER_TKIP;
    std::iota(std::begin(sec.InstalledTK), std::end(sec.InstalledTK), u8(1));
    join();
    ASSERT_EQ(expected.size() + 8, body.size());
    EXPECT_TRUE(VSMPTkipCompareMICValue(pAd, body.data(), frame.data(), frame.data() + 6, sec.InstalledTK + 16, 0,
                                        u32(expected.size())));
    sec.PairwiseCipher = CIPHER_NONE;

    // With a block-ack session frames are not fragmented, because retransmissions cost little.
    board.station.TXBAbitmap = 1;
    ASSERT_TRUE(APSendPacket(pAd, packet(frame)));
    EXPECT_EQ(1u, sendQueuedPackets().size());

    Bytes to_all = station_frame(1100, 0x33);
    std::fill_n(to_all.begin(), 6, u8(0xFF));
    ASSERT_TRUE(APSendPacket(pAd, packet(to_all, GROUP)));
    const auto group = sendQueuedPackets();
    ASSERT_EQ(1u, group.size());
    Bytes header = {0x08, 0x02, 0, 0};
    header.insert(header.end(), 6, 0xFF), header.insert(header.end(), 6, 4), header.insert(header.end(), 6, 2);
    EXPECT_EQ(header, Bytes(group[0].frame.begin(), group[0].frame.begin() + 22));
    EXPECT_EQ(32u + 1086, group[0].frame.size());
}

// An IP datagram is useless without one of its fragments, so the driver holds the fragments until all of them are
// queued. Short fragments are not held if the first fragment was sent before.
TEST_F(TxQueue, IpFragmentsAreSentOnlyAsAWholeDatagram)
{
    const auto fragment = [&](u8 id, u16 offset, u16 len, bool more, u8 to = 9) {
        Bytes frame = station_frame(14 + 20 + len);
        frame[12] = 8, frame[13] = 0;
        const u16 flags = u16(offset / 8 | (more ? 0x2000 : 0)), total = u16(20 + len);
        const u8 ip[20] = {
            0x45, 0, u8(total >> 8), u8(total), 0, id, u8(flags >> 8), u8(flags), 64, 17, 0, 0, 1, 1, 1, 1, to, to,
            to,   to};
        std::copy_n(ip, 20, frame.begin() + 14);
        return packet(frame);
    };
    const auto send = [&](NDIS_PACKET *pkt) { return APSendPacket(pAd, pkt); };
    EXPECT_TRUE(send(fragment(1, 0, 1480, true)));
    EXPECT_TRUE(send(fragment(1, 0, 1480, true, 7))) << "another receiver's, by chance with the same number";
    NDIS_PACKET *short_one = fragment(9, 0, 8, true);
    EXPECT_TRUE(needs_software_queue(pAd, &wdev, short_one)) << "the short ones must find the others";
    VSMPFreeNdisPacket(pAd, short_one);
    EXPECT_EQ(0u, sendQueuedPackets().size());
    EXPECT_TRUE(send(fragment(1, 1480, 1480, true)));
    EXPECT_TRUE(send(fragment(1, 2960, 100, false)));
    EXPECT_EQ(3u, sendQueuedPackets().size());
    EXPECT_FALSE(send(fragment(1, 2960, 100, false, 7))) << "one is missing: all go";
    EXPECT_EQ(0u, pAd->IpAssembleNum);

    EXPECT_TRUE(send(fragment(4, 0, 1376, true)));
    EXPECT_TRUE(send(fragment(4, 1376, 104, true))) << "a narrow way has cut the fragments once more";
    EXPECT_TRUE(send(fragment(4, 1480, 1376, true)));
    EXPECT_TRUE(send(fragment(4, 2856, 104, true)));
    EXPECT_TRUE(send(fragment(4, 2960, 100, false)));
    EXPECT_EQ(5u, sendQueuedPackets().size());

    EXPECT_FALSE(send(fragment(2, 2400, 2400, false))) << "nobody waits for it";
    EXPECT_TRUE(send(fragment(2, 1480, 100, false))) << "the first one may have left before any was held";
    EXPECT_EQ(1u, sendQueuedPackets().size());
    EXPECT_TRUE(send(fragment(3, 0, 0, true))) << "without payload it is no fragment";
    for (u8 id = 0; id < 70; id++)
        send(fragment(id, 0, 8, true));
    EXPECT_EQ(64u, pAd->IpAssembleNum);
    for (u32 i = 0; i < 3 * TX_SWQ_SIZE; i++)
        send(fragment(1, u16(8 * i), 8, true));
    EXPECT_GE(TX_SWQ_SIZE, board.packetsAlive() - packets) << "a datagram without an end";
}

TEST_F(TxQueue, PacketsAreSentOnlyToStationsOfTheSameInterface)
{
    MBSS_ENTRY &second = pAd->ApCfg.MBSSID[1];
    second.wdev.wdev_type = WDEV_TYPE_AP;
    second.wdev.func_idx = 1;
    pAd->ApCfg.BssidNum = 2;
    wdev.tr_tb_idx = GROUP;
    u8 wcid = 0;
    NDIS_PACKET *pkt = packet(station_frame(60));
    EXPECT_TRUE(ApAllowToSendPacket(pAd, &wdev, pkt, &wcid));
    EXPECT_EQ(STATION, wcid);
    EXPECT_FALSE(ApAllowToSendPacket(pAd, &second.wdev, pkt, &wcid));
    board.station.Sst = SST_AUTH;
    EXPECT_FALSE(ApAllowToSendPacket(pAd, &wdev, pkt, &wcid));
    pkt->data[0] = 0xFF;
    EXPECT_FALSE(ApAllowToSendPacket(pAd, &wdev, pkt, &wcid)) << "nobody has the group key";
    wdev.PortSecured = PORT_SECURED;
    EXPECT_TRUE(ApAllowToSendPacket(pAd, &wdev, pkt, &wcid));
    EXPECT_EQ(GROUP, wcid);
    VSMPFreeNdisPacket(pAd, pkt);
}
