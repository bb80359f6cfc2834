// Block-ack sessions that a station or the access point starts and ends by action frames.
#include "ql_wifi/embedded/common/block_ack/ba_action.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "tests/fixtures/one_card.h"

#include "platform/air/frame.h"
#include "platform/chip/asked.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

using Bytes = std::vector<u8>;

static Bytes operator+(Bytes a, const Bytes &b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}
static Bytes le16Bytes(u32 value) { return {u8(value), u8(value >> 8)}; }
static u32 read_le16_at(const Bytes &bytes, std::size_t i)
{
    return i + 1 < bytes.size() ? bytes[i] | bytes[i + 1] << 8 : 0;
}

static constexpr air::Address STATION = {0x02, 0x57, 0xA0, 0, 0, 1};

struct BlockAckSession : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    BA_TABLE &table = pAd->BATable;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[0];
    chip::DataPath &air = *card.qchip.data;
    MAC_TABLE_ENTRY *station = nullptr;
    u64 packets = 0, timers = 0;

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        bss.wdev.ForbidTx = 0;
        bss.wdev.PortSecured = PORT_SECURED;
        wait(20);
        packets = card.kernel.ledger().packets;
        timers = card.kernel.ledger().timers;
        station = MacTableInsertEntry(pAd, STATION.data(), &bss.wdev, ENTRY_TYPE_STA_CLIENT);
        ASSERT_TRUE(station);
        station->Sst = SST_ASSOC;
        station->MaxHTPhyMode.MODE = MODE_HTMIX;
        pAd->MacTab.tr_entry[station->wcid].PortSecured = PORT_SECURED;
        wait(20);
        air.sent.clear();
    }
    void wait(u32 ms) { card.kernel.run(1000 * ms); }
    Bytes makeFrameHeader(u8 kind, u8 flags, u16 number) const
    {
        const air::Address own = std::to_array(bss.wdev.bssid);
        return air::header(kind, flags, {own, STATION, own}, u16(number << 4));
    }
    void receiveActionFrame(const Bytes &body) // the station sends an action frame with this body
    {
        air.receiveFromAir(1, makeFrameHeader(0xD0, 0, 0) + body, {});
        wait(20);
    }
    // Returns what the driver has sent since the last call: the bodies of action frames, and whole BlockAckReq frames.
    std::vector<Bytes> takeSentBlockAckFrames()
    {
        std::vector<Bytes> frames;
        for (const auto &sent : air.sent) {
            if (sent.frame[0] == 0xD0)
                frames.emplace_back(sent.frame.begin() + 24, sent.frame.end());
            else if (sent.frame[0] == 0x84)
                frames.push_back(sent.frame);
        }
        air.sent.clear();
        return frames;
    }
    Bytes takeFirstSentBlockAckFrame()
    {
        const auto frames = takeSentBlockAckFrames();
        return frames.empty() ? Bytes{} : frames.front();
    }
    static Bytes makeAddbaRequest(u32 tid, u32 window, u32 policy = 2)
    {
        return Bytes{3, 0, 77} + le16Bytes(1 | policy | tid << 2 | window << 6) + le16Bytes(0) + le16Bytes(100 << 4);
    }
    const chip::Asked::Peer &firmware() const { return card.qchip.firmware->asked.stations[station->wcid]; }
    void expectNoSessions()
    {
        EXPECT_EQ((std::vector<u32>{0, 0, 0}),
                  (std::vector<u32>{table.numAsRecipient, table.numAsOriginator, table.numDoneOriginator}));
    }
};

TEST_F(BlockAckSession, EachTidHasItsOwnSessionAndReordering)
{
    for (u8 tid = 0; tid < 8; tid++) {
        receiveActionFrame(makeAddbaRequest(tid, 32));
        EXPECT_EQ((Bytes{3, 1, 77} + le16Bytes(0) + le16Bytes(3 | tid << 2 | 32 << 6) + le16Bytes(0)),
                  takeFirstSentBlockAckFrame());
        // A second request must not shrink the window, because another device may have forged this request.
        receiveActionFrame(makeAddbaRequest(tid, 1));
        EXPECT_EQ(32, firmware().received_ba[tid]);
        takeSentBlockAckFrames();
    }
    EXPECT_EQ(0xFF, station->RXBAbitmap);

    card.kernel.takeReceivedFrames("vn0");
    std::vector<Bytes> said;
    const Bytes ethernet = Bytes(bss.wdev.if_addr, bss.wdev.if_addr + 6) + Bytes(STATION.begin(), STATION.end());
    for (const u16 number : {200, 203, 201, 201, 202, 205, 204})
        for (u8 tid = 0; tid < 8; tid++)
            air.receiveFromAir(1,
                               makeFrameHeader(0x88, 1, number) +
                                   Bytes{tid, 0, 0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0xB5, tid, u8(number)},
                               {.mode = 2});
    wait(20);
    std::map<u8, Bytes> numbers_by_tid;
    for (const Bytes &frame : card.kernel.takeReceivedFrames("vn0"))
        numbers_by_tid[frame[14]].push_back(frame[15]);
    for (u8 tid = 0; tid < 8; tid++)
        EXPECT_EQ((Bytes{200, 201, 202, 203, 204, 205}), numbers_by_tid[tid]) << u32(tid);

    for (u8 tid = 0; tid < 8; tid++)
        receiveActionFrame(Bytes{3, 2} + le16Bytes(tid << 12 | 1 << 11) + le16Bytes(1));
    EXPECT_TRUE(takeSentBlockAckFrames().empty()) << "the peer knows";
    EXPECT_EQ(0, firmware().received_ba[3]);
    expectNoSessions();
}

TEST_F(BlockAckSession, AddbaResponseDependsOnRequestAndStation)
{
    const auto change = [](auto &&set) { return std::function<void(BlockAckSession &)>(set); };
    const auto nothing = change([](BlockAckSession &) {});
    const struct {
        const char *what;
        Bytes body;
        int status; // status code of the response, or -1 without a response
        u32 window;
        std::function<void(BlockAckSession &)> change, undo;
    } cases[] = {
        {"no window", makeAddbaRequest(1, 0), 0, 64, nothing, nothing},
        {"again, a smaller one", makeAddbaRequest(1, 4), 0, 4, nothing, nothing},
        {"a TID that data cannot have", makeAddbaRequest(8, 32), 38, 32, nothing, nothing},
        {"delayed answers", makeAddbaRequest(2, 32, 0), 1, 32, nothing, nothing},
        {"cut short", {3, 0, 77}, 1, 64, nothing, nothing},
        {"a legacy station", makeAddbaRequest(2, 32), 37, 32,
         change([](BlockAckSession &t) { t.station->MaxHTPhyMode.MODE = MODE_OFDM; }),
         change([](BlockAckSession &t) { t.station->MaxHTPhyMode.MODE = MODE_HTMIX; })},
        {"agreements are not wanted", makeAddbaRequest(2, 32), 37, 32,
         change([](BlockAckSession &t) { t.pAd->CommonCfg.BADecline = TRUE; }),
         change([](BlockAckSession &t) { t.pAd->CommonCfg.BADecline = FALSE; })},
        {"a full house has all of theirs", makeAddbaRequest(3, 32), 0, 32,
         change([](BlockAckSession &t) { t.table.numAsRecipient += 8 * 126; }),
         change([](BlockAckSession &t) { t.table.numAsRecipient -= 8 * 126; })},
        {"the table is full", makeAddbaRequest(2, 32), 38, 32,
         change([](BlockAckSession &t) { t.table.numAsRecipient += 1021; }),
         change([](BlockAckSession &t) { t.table.numAsRecipient -= 1021; })},
        {"not associated yet", makeAddbaRequest(2, 32), -1, 0,
         change([](BlockAckSession &t) { t.station->Sst = SST_AUTH; }),
         change([](BlockAckSession &t) { t.station->Sst = SST_ASSOC; })},
        {"our own frame, not understood",
         Bytes{0x83} + Bytes{0, 77} + le16Bytes(2 | 3 << 2) + le16Bytes(0) + le16Bytes(0), -1, 0, nothing, nothing},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        c.change(*this);
        receiveActionFrame(c.body);
        const Bytes frame = takeFirstSentBlockAckFrame();
        c.undo(*this);
        EXPECT_EQ(c.status < 0, frame.empty());
        if (c.status < 0)
            continue;
        EXPECT_EQ(u32(c.status), read_le16_at(frame, 3));
        EXPECT_EQ(c.window, read_le16_at(frame, 5) >> 6);
    }
    EXPECT_EQ(2u, table.numAsRecipient);
}

TEST_F(BlockAckSession, UnansweredAddbaRequestIsSentSevenTimes)
{
    BAOriSessionSetUp(pAd, station, 5, 0, 10, TRUE);
    // the driver ignores the second call: it is already starting a session
    BAOriSessionSetUp(pAd, station, 5, 0, 10, TRUE);
    EXPECT_EQ(1u, table.numAsOriginator);
    wait(1000);
    auto frames = takeSentBlockAckFrames();
    ASSERT_EQ(1u, frames.size());
    EXPECT_EQ((Bytes{3, 0, 1} + le16Bytes(2 | 5 << 2 | 64 << 6)), Bytes(frames[0].begin(), frames[0].begin() + 5));
    wait(11'500);
    frames = takeSentBlockAckFrames();
    ASSERT_EQ(6u, frames.size());
    EXPECT_EQ(7, frames.back()[2]);
    wait(2000);
    EXPECT_TRUE(takeSentBlockAckFrames().empty());
    expectNoSessions();
}

TEST_F(BlockAckSession, AddbaResponseStartsOrEndsTheSession)
{
    const auto respond = [this](u32 status, u32 window) {
        wait(30);
        EXPECT_EQ(3, takeFirstSentBlockAckFrame().at(0));
        receiveActionFrame(Bytes{3, 1, 1} + le16Bytes(status) + le16Bytes(2 | 5 << 2 | window << 6) + le16Bytes(0));
    };
    BAOriSessionSetUp(pAd, station, 5, 0, 10, TRUE);
    respond(0, 16);
    EXPECT_EQ(1u << 5, station->TXBAbitmap);
    EXPECT_EQ(16, firmware().sent_ba[5]);
    const Bytes request = takeFirstSentBlockAckFrame();
    ASSERT_EQ(20u, request.size()) << "the peer's window goes where we are";
    EXPECT_EQ(4u | 5u << 12, read_le16_at(request, 16));

    BAOriSessionTearDown(pAd, station->wcid, 5, FALSE, FALSE);
    wait(20);
    EXPECT_EQ((Bytes{3, 2} + le16Bytes(5 << 12 | 1 << 11) + le16Bytes(39)), takeFirstSentBlockAckFrame());
    expectNoSessions();

    // Wi-Fi 6 stations have larger windows than the chip. A window of 1024 leaves 0 in the field.
    for (const u32 window : {256, 1024 & 0x3FF}) {
        BAOriSessionSetUp(pAd, station, 5, 0, 10, TRUE);
        respond(0, window);
        EXPECT_EQ(pAd->CommonCfg.BACapability >> 8 & 0xFF, firmware().sent_ba[5]) << window;
        BAOriSessionTearDown(pAd, station->wcid, 5, FALSE, FALSE);
        wait(20);
        takeSentBlockAckFrames();
    }

    BAOriSessionSetUp(pAd, station, 5, 0, 10, TRUE);
    respond(37, 0);
    expectNoSessions();
    pAd->CommonCfg.BACapability |= BA_CAP_AUTO;
    BAOriSessionSetUp(pAd, station, 5, 0, 10, FALSE);
    wait(2900);
    EXPECT_TRUE(takeSentBlockAckFrames().empty()) << "it was declined a moment ago";
    wait(200);
    EXPECT_EQ(1u, takeSentBlockAckFrames().size());
}

TEST_F(BlockAckSession, SessionsEndWhenTheStationLeaves)
{
    for (u8 tid = 0; tid < 8; tid++) {
        receiveActionFrame(makeAddbaRequest(tid, 64));
        BAOriSessionSetUp(pAd, station, tid, 0, 10, TRUE);
    }
    for (const u16 number : {10, 12, 13}) // frames 12 and 13 wait for frame 11
        air.receiveFromAir(1, makeFrameHeader(0x88, 1, number) + Bytes{0, 0, 0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0xB5, 1, 2},
                           {.mode = 2});
    wait(5);
    takeSentBlockAckFrames();
    const u8 wcid = station->wcid;
    EXPECT_TRUE(MacTableDeleteEntry(pAd, wcid, STATION.data()));
    wait(50);
    EXPECT_EQ(8u, takeSentBlockAckFrames().size()) << "it is told of those that it had made";
    expectNoSessions();

    // When a station leaves, its ADDBA request may still be in the queue of the management task.
    MLME_QUEUE_ELEM elem{};
    const Bytes late = makeFrameHeader(0xD0, 0, 0) + makeAddbaRequest(1, 64);
    std::copy(late.begin(), late.end(), elem.Msg);
    elem.MsgLen = u32(late.size());
    elem.Wcid = wcid;
    PeerAddBAReqAction(pAd, &elem);
    expectNoSessions();
    card.kernel.takeReceivedFrames("vn0");
    EXPECT_EQ(packets, card.kernel.ledger().packets);
    EXPECT_EQ(timers, card.kernel.ledger().timers);
}
