// Reordering of the frames of a block-ack session. The tests pass frames to BAReorder() as the receive path does, while
// the clock of the board runs.
#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/packet.h"
#include "tests/fixtures/one_card.h"
#include "tests/fixtures/station.h"

#include <gtest/gtest.h>
#include <random>
#include <sstream>

enum : u8 { WHOLE = 0, LAST = 1, MIDDLE = 2, FIRST = 3 };

struct BlockAckReorder : testing::Test {
    static inline std::vector<u32> delivered; // IDs of the frames that reached the interface

    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    BARecEntry &ba = pAd->BATable.BARecEntry[1];
    REORDER_POOL &pool = pAd->ReorderPool;

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        add_test_station(pAd).BARecWcidArray[0] = 1;
        pAd->ApCfg.MBSSID[0].wdev.rx_pkt_foward = [](VSMP_ADAPTER *, WDEV *, NDIS_PACKET *pkt) {
            delivered.push_back(u32(pkt->data[14] | pkt->data[15] << 8));
            return false;
        };
    }
    void startBlockAckSession(u8 window, u32 first)
    {
        delivered.clear();
        ba.Wcid = 1;
        ba.PrevSN = u16((first - 1) & 0xFFF); // "first" is the starting sequence number of the ADDBA request
        ba.REC_BA_Status = REC_BA_ACCEPTED;
        ba.BAWinSize = window;
        ba.PrevAmsduState = 0;
    }
    void wait(u32 ms) { card.kernel.run(1000 * ms); }
    void receiveMpdu(u32 sequence, u8 part, u32 id)
    {
        const std::vector<u8> frame = station_frame(64);
        NDIS_PACKET *pkt;
        ASSERT_EQ(STATUS_OK, VSMPAllocateNdisPacket(pAd, &pkt, nullptr, 0, frame.data(), u32(frame.size())));
        pkt->data[14] = u8(id), pkt->data[15] = u8(id >> 8);
        RX_INFO info{};
        RX_BLK block{.pRxInfo = &info,
                     .SN = u16(sequence & 0xFFF),
                     .pRxPacket = pkt,
                     .pData = pkt->data,
                     .DataSize = u16(pkt->len),
                     .Flags = fRX_HDR_TRANS | fRX_STA | fRX_AMPDU,
                     .wcid = 1,
                     .pEntry = &pAd->MacTab.Content[1],
                     .PayloadFormat = part};
        BhOff tasklet;
        BAReorder(pAd, &block, u8(pAd->ApCfg.MBSSID[0].wdev.wdev_idx));
    }
    void receiveBlockAckRequest(u16 start)
    {
        u8 frame[20]{0x84};
        frame[16] = 4;
        frame[18] = u8(start << 4), frame[19] = u8(start >> 4);
        EXPECT_TRUE(CntlEnqueueForRecv(pAd, 1, sizeof frame, frame));
    }
    void expectReorderBufferEmpty() { EXPECT_EQ(pool.total, pool.freelist.count); }
};

// The numbers in "in" are the sequence numbers of received frames. A suffix f, m or l marks the first, a middle or the
// last subframe of an A-MSDU. The session starts at the first number. Other words are:
// - s4: the session starts at 4, whichever frame comes first
// - w300: waits 300 ms
// - b11: receives a BlockAckReq that starts at 11
// - r10: the peer starts a new session at 10
// - x: the pool has no free block from now on
// - old: moves the time of the last delivery 120 ms into the past
// - h6: frame 6 was received before the session began
TEST_F(BlockAckReorder, FramesAreDeliveredInOrderAndGapsTimeOut)
{
    const struct {
        const char *what, *in, *out;
    } cases[] = {
        {"a frame overtakes another", "4 5 7 6", "4 5 6 7"},
        {"the first ones do", "s4 6 4 7 5", "4 5 6 7"},
        {"the first one never comes", "s4 5 w300 6", "5 6"},
        {"others were sent than announced", "s4 100 99 101", "100 101"},
        {"some came before there was an agreement", "s4 h6 8 7", "7 8"},
        {"numbers wrap", "4094 4095 1 2 0 3", "4094 4095 0 1 2 3"},
        {"repeated ones", "4 5 5 7 7 4 6 6 7 8", "4 5 6 7 8"},
        {"the last of the window, and the first behind it", "4 12 7 13 5 6", "4 6 7"},
        {"far ahead", "4 6 100 w300 101", "4 6 100 101"},
        {"an A-MSDU", "9 10f 10m 10l 11", "9 10f 10m 10l 11"},
        {"at the very beginning", "9f 9m 9l 10", "9f 9m 9l 10"},
        {"behind a gap", "9 11f 11m 11l 12 10 13", "9 10 11f 11m 11l 12 13"},
        {"repeated while it waits", "9 11f 11l 11f 11l 10 11f 11l", "9 10 11f 11l"},
        {"with one part", "9 10f 11 13f 12 13f 14", "9 10f 11 12 13f 14"},
        {"without its end, then others", "9 11f 13 12 10", "9 10 11f 12 13"},
        {"its first part goes up when time is up", "9 11f w300 11l 12", "9 11f 11l 12"},
        {"a gap is not waited for too briefly", "9 11 w80", "9"},
        {"nor too long", "9 11 w220", "9 11"},
        {"several missing cost no more", "9 15 w400", "9 15"},
        {"the wait begins with the first that waits", "9 w2000 11 12 10", "9 10 11 12"},
        {"the missing one comes at the last moment", "9 11 old 10", "9 10 11"},
        {"BlockAckReq gives up a gap", "9 11 12 b11 10", "9 11 12"},
        {"a frame arrives after a BlockAckReq has given it up", "9 b18 17 w300 18", "9 17 18"},
        {"a retransmission arrives after a forged BlockAckReq", "9 b18 11f 11l 10 12", "9 10 11f 11l 12"},
        {"BlockAckReq gives up several windows", "9 b140 140 141", "9 140 141"},
        {"BlockAckReq beyond the window loses no frame", "9 b19 10 11", "9 10 11"},
        {"BlockAckReq far ahead loses no frame", "9 b2000 10 11 12", "9 10 11 12"},
        {"BlockAckReqs far ahead in steps lose no frame", "9 10 b19 b28 b1000 b2000 b3000 b4000 9 10 11 12",
         "9 10 11 12"},
        {"BlockAckReqs before a new session lose no frame", "9 b18 b1000 r10 11 10 12", "9 10 11 12"},
        {"BlockAckReq for received frames changes nothing", "9 10 11 b10 10 12", "9 10 11 12"},
        {"BlockAckReq up to the wrap of the numbers", "4090 4092 4093 b0 4095 4094 1 0",
         "4090 4092 4093 4094 4095 0 1"},
        {"no block left", "9 11 x 13 10 12 14", "9 11 13 14"},
        {"in the middle of an A-MSDU", "9 11f x 11m 11l 12", "9 11f 11m 11l 12"},
        {"nor at its beginning", "9 11 x 12f 12m 12l 13", "9 11 12f 12m 12l 13"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        startBlockAckSession(8, c.in[0] == 's' ? u32(std::atoi(c.in + 1)) : u32(std::atoi(c.in)));
        pAd->MacTab.tr_entry[1].cacheSn[0] = -1;
        const auto pool_before = pool.freelist;
        bool no_blocks = false;
        std::vector<std::string> names;
        std::istringstream in(c.in);
        for (std::string token; in >> token;) {
            const auto value = [&](std::size_t from) { return u32(std::stoul(token.substr(from))); };
            if (token[0] == 's')
                continue;
            if (token[0] == 'h')
                pAd->MacTab.tr_entry[1].cacheSn[0] = s32(value(1));
            else if (token == "old")
                ba.LastIndTime -= 12;
            else if (token == "x")
                no_blocks = true, pool.freelist.head = nullptr;
            else if (token[0] == 'w')
                wait(value(1));
            else if (token[0] == 'b')
                receiveBlockAckRequest(u16(value(1)));
            else if (token[0] == 'r') {
                ba_flush_session(pAd, &ba);
                ba.PrevSN = u16(value(1) - 1);
                ba.REC_BA_Status = REC_BA_ACCEPTED;
            } else {
                const char last = token.back();
                receiveMpdu(value(0),
                            last == 'f'   ? FIRST
                            : last == 'm' ? MIDDLE
                            : last == 'l' ? LAST
                                          : WHOLE,
                            u32(names.size()));
                names.push_back(token);
            }
            if (no_blocks)
                pool.freelist.head = nullptr;
        }
        std::string out;
        for (const u32 id : delivered)
            out += (out.empty() ? "" : " ") + names[id];
        EXPECT_EQ(c.out, out);
        wait(500);
        if (no_blocks)
            pool.freelist = pool_before;
        expectReorderBufferEmpty();
    }
}

// Random scenarios: the peer keeps to its window, while the medium delays, duplicates and loses whole MPDUs.
TEST_F(BlockAckReorder, FramesAreDeliveredOnceInOrderDespiteLossAndDuplicates)
{
    struct Mpdu {
        u64 at; // us
        u32 number, first_id, parts;
    };
    for (u32 seed = 1; seed <= 200 && !HasFailure(); seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::mt19937 random(seed);
        const auto any = [&](u64 below) { return random() % below; };
        const u32 window = std::array{2, 8, 64}[any(3)], start = u32(any(4096)), step = 200 + u32(any(3000));
        const u64 latest = std::min<u64>(80'000, (window - 1) * step);
        const u32 lost = seed % 2 * 3; // percent of the MPDUs

        std::vector<Mpdu> arrivals;
        std::vector<u32> expected;
        u32 id = 0;
        for (u32 i = 0; i < 150; i++) {
            const Mpdu sent{.at = u64(i) * step, .number = i, .first_id = id, .parts = any(3) ? 1 : 1 + u32(any(4))};
            id += sent.parts;
            if (i && any(100) < lost)
                continue;
            for (u32 part = 0; part < sent.parts; part++)
                expected.push_back(sent.first_id + part);
            for (u32 copies = any(10) ? 1 : 2; copies--;) {
                arrivals.push_back(sent);
                arrivals.back().at += i ? any(latest) : 0;
            }
        }
        std::stable_sort(arrivals.begin(), arrivals.end(), [](const Mpdu &a, const Mpdu &b) { return a.at < b.at; });

        startBlockAckSession(u8(window), start);
        u64 now = 0;
        for (const Mpdu &mpdu : arrivals) {
            if (mpdu.at > now)
                card.kernel.run(mpdu.at - now);
            now = mpdu.at;
            for (u32 part = 0; part < mpdu.parts; part++) {
                const bool amsdu = mpdu.parts > 1 || mpdu.first_id % 7 == 0;
                receiveMpdu(start + mpdu.number,
                            !amsdu                   ? WHOLE
                            : part == 0              ? FIRST
                            : part == mpdu.parts - 1 ? LAST
                                                     : MIDDLE,
                            mpdu.first_id + part);
            }
        }
        wait(2000);
        EXPECT_EQ(expected, delivered);
        expectReorderBufferEmpty();
    }
}

TEST_F(BlockAckReorder, WaitingFramesAreFreedWhenTheInterfaceCloses)
{
    const u64 packets = card.kernel.ledger().packets;
    startBlockAckSession(64, 9);
    for (const u8 part : {WHOLE, FIRST, MIDDLE, LAST})
        receiveMpdu(part ? 11 : 9, part, part);
    EXPECT_EQ(packets + 3, card.kernel.ledger().packets);
    EXPECT_EQ(0, card.close("vn0"));
    EXPECT_EQ(nullptr, pool.mem);
    EXPECT_EQ(0, ba.list.qlen);
}
