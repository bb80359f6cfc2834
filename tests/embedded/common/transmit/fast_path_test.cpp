#include "board/board.h"
#include "tests/fixtures/ring_board.h"
#include "tests/fixtures/station.h"

#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/ring_memory.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/ct_send.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"

#include <gtest/gtest.h>

struct FastPathTx : testing::Test {
    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    const u32 packets_before = board.packetsAlive();
    const NET_COUNTERS &counters = board.bss.counters;

    std::vector<std::vector<u8>> expected;
    void sendDataPacket(std::size_t length)
    {
        NDIS_PACKET *pkt = board.createEthernetPacket(length);
        expected.emplace_back(pkt->data, pkt->data + pkt->len);
        FullOffloadFrameTx(pAd, pkt, QID_BE, 0);
    }
    u32 sentFrameCount() const { return u32(board.card.data->sent.size()); }
    void expectFramesSent()
    {
        ASSERT_EQ(expected.size(), sentFrameCount());
        for (std::size_t i = 0; i < expected.size(); i++)
            ASSERT_EQ(expected[i], board.card.data->sent[i].frame) << i;
    }
    void expectAllResourcesFreed()
    {
        EXPECT_EQ(CT_TOKEN_NUM, board.tokensFree());
        EXPECT_EQ(FP_TX_ELEMENT_NUM, pAd->FPTxElementFreeNum);
        EXPECT_EQ(packets_before, board.packetsAlive());
        EXPECT_FALSE(kern::queue_stopped(board.dev));
    }
};

// The burst is longer than the TX ring, so the driver has to stop and continue several times.
TEST_F(FastPathTx, BurstLongerThanTheRingIsSentInOrder)
{
    sendDataPacket(14);
    expected.clear(); // a frame without payload is dropped
    {
        BhOff burst;
        for (u32 i = 0; i < 3000; i++)
            sendDataPacket(15 + i % 2309);
    }
    EXPECT_GT(ctrl->TxRingFullNum, 0u);
    EXPECT_TRUE(kern::queue_stopped(board.dev));
    board.runRings(200000);
    expectFramesSent();
    expectAllResourcesFreed();
    EXPECT_EQ(3000u, counters.TxCount);
    EXPECT_EQ(0u, counters.TxErrorCount) << "a frame that only waited was not lost";
}

TEST_F(FastPathTx, CpuIndexIsWrittenOncePerBurst)
{
    const u64 before = board.card.accesses();
    {
        BhOff burst;
        for (u32 i = 0; i < 500; i++)
            sendDataPacket(1500);
    }
    EXPECT_EQ(1u, board.card.accesses() - before);
    board.runRings();
    expectFramesSent();
}

// Each band has a TX ring of its own.
TEST_F(FastPathTx, OnlyTheUsedRingsCpuIndexIsWritten)
{
    HDEV_OBJ on_band1 = {.pHdev = &pAd->pHdevCfg->Hdev[1]};
    on_band1.pHdev->HdevIdx = 1;
    sendDataPacket(100);
    board.bss.wdev.pHObj = &on_band1;
    sendDataPacket(100);
    sendDataPacket(100);
    EXPECT_EQ(1u, board.card.peek(pAd->TxRing[0].RegCpuIdx));
    EXPECT_EQ(2u, board.card.peek(pAd->TxRing[1].RegCpuIdx));
    board.runRings();
    expectAllResourcesFreed();
}

TEST_F(FastPathTx, ManagementFramesAreSentBeforeData)
{
    NDIS_PACKET *beacon = board.createMgmtPacket(100);
    const std::vector<u8> frame(beacon->data + 32, beacon->data + beacon->len);
    {
        BhOff together;
        sendDataPacket(100);
        VsmpPCIMgmtKickOut(pAd, 16, beacon, beacon->data);
        // a frame that consists only of a descriptor
        VsmpPCIMgmtKickOut(pAd, 16, board.createMgmtPacket(0), nullptr);
    }
    board.runRings();
    ASSERT_EQ(2u, sentFrameCount());
    EXPECT_EQ(frame, board.card.data->sent[0].frame);
    EXPECT_TRUE(board.card.data->sent[0].management);
    EXPECT_FALSE(board.card.data->sent[0].ethernet);
    EXPECT_TRUE(board.card.data->sent[1].ethernet);
    expectAllResourcesFreed();
}

// Queued frames are dropped when their station leaves. Otherwise the next station with the same WCID would get them, or
// they would be sent unencrypted, because the chip no longer has the key.
TEST_F(FastPathTx, QueuedFramesAreDroppedWhenTheirStationLeaves)
{
    {
        BhOff burst;
        for (u32 i = 0; i < 3; i++)
            sendDataPacket(100);
        vsmp_tx_swq_exit(pAd, 77);
        EXPECT_EQ(3u, pAd->FastPathTxQue.Number) << "somebody else left";
        vsmp_tx_swq_exit(pAd, RingBoard::STATION);
    }
    board.runRings();
    EXPECT_EQ(0u, sentFrameCount());
    expectAllResourcesFreed();
}

// If a frame can't be sent, its packet is freed exactly once, and the next frame is sent.
TEST_F(FastPathTx, UnsendableFrameIsDroppedAndTheNextIsSent)
{
    const struct {
        const char *what;
        void (*before)(RingBoard &, NDIS_PACKET *);
    } cases[] = {
        {"no mapping", [](RingBoard &b, NDIS_PACKET *) { b.kernel.faults.mapping = 1; }},
        {"no such interface", [](RingBoard &, NDIS_PACKET *pkt) { packet_control_block(pkt).wdev_idx = 3; }},
        {"an index of none", [](RingBoard &, NDIS_PACKET *pkt) { packet_control_block(pkt).wdev_idx = WDEV_NUM_MAX; }},
    };
    u32 dropped = 0;
    for (auto &c : cases) {
        SCOPED_TRACE(c.what);
        NDIS_PACKET *pkt = board.createEthernetPacket(200);
        c.before(board, pkt);
        FullOffloadFrameTx(pAd, pkt, QID_BE, 0);
        EXPECT_EQ(++dropped, counters.TxErrorCount);
        sendDataPacket(201);
        board.runRings();
        expectFramesSent();
        expectAllResourcesFreed();
    }
    FullOffloadFrameTx(pAd, board.createEthernetPacket(200, WCID_NONE), QID_BE, 0);
    expectAllResourcesFreed();
}

TEST_F(FastPathTx, FramesAreDroppedWhenTheQueueIsFull)
{
    BhOff burst;
    for (u32 i = 0; i < FP_TX_ELEMENT_NUM + 2; i++)
        sendDataPacket(60);
    EXPECT_EQ(2u, pAd->FPTxElementFullNum);
    EXPECT_EQ(0u, pAd->MinFPTxElementFreeNum);
}

// A frame that gets no token waits at the head of its queue, and the device queue is stopped.
TEST_F(FastPathTx, FramesWaitForTokensAndAreSentInOrder)
{
    board.card.data->hold_tokens = true;
    for (u32 i = 0; i < 4000; i += 100) {
        for (u32 n = 0; n < 100; n++)
            sendDataPacket(100);
        board.runRings(1000);
    }
    EXPECT_EQ(ctrl->TxTokenLowMark - 1, board.tokensFree());
    EXPECT_TRUE(cut_through_tx_state(ctrl, CT_BLOCK_NO_TOKEN, 0));
    EXPECT_GT(ctrl->TxTokenFullNum, 0u);
    EXPECT_TRUE(kern::queue_stopped(board.dev));

    board.card.data->hold_tokens = false;
    board.card.data->scheduleSending();
    board.runRings(100000);
    expectFramesSent();
    expectAllResourcesFreed();
}

// After radar, the band may not send before the CAC of its new channel has ended. A frame that waited for a token until
// then would delay the other band's frames.
TEST_F(FastPathTx, QueuedFramesAreDroppedDuringAChannelSwitch)
{
    ctrl->TxTokenLowMark = CT_TOKEN_NUM + 1; // no frame gets a token
    sendDataPacket(100);
    board.runRings();
    EXPECT_EQ(1u, pAd->FastPathTxQue.Number);
    board.bss.wdev.channel = 52;
    pAd->Dot11_H.RDMode = RD_SWITCHING_MODE;
    board.runRings();
    EXPECT_EQ(0u, pAd->FastPathTxQue.Number);
    EXPECT_EQ(packets_before, board.packetsAlive());
}

// Frames of a video stream stay in order while tokens are scarce. Other frames are sent meanwhile.
TEST_F(FastPathTx, VideoStreamStaysInOrderAndDelaysNoOtherFrames)
{
    u8 next = 0;
    const auto multicast_stream = [&](u32 frames) {
        while (frames--) {
            NDIS_PACKET *pkt = board.createEthernetPacket(100);
            const u8 ip[] = {0x08, 0x00, 0x45, 0xA0, next++};
            std::copy_n(ip, sizeof ip, pkt->data + 12);
            FullOffloadFrameTx(pAd, pkt, QID_BE, 0);
        }
    };
    board.card.data->hold_tokens = true;
    ctrl->TxTokenLowMark = CT_TOKEN_NUM + 1; // no frame gets a token
    sendDataPacket(200);
    multicast_stream(60);
    for (u32 i = 0; i < 15; i++) { // fewer frames get a token than arrive
        ctrl->TxTokenLowMark = board.tokensFree() - 4;
        board.kernel.run(100);
        multicast_stream(10);
    }
    const auto &sent = board.card.data->sent;
    EXPECT_TRUE(std::any_of(sent.begin(), sent.end(), [](const auto &one) { return one.frame.size() == 200; }));
    board.card.data->hold_tokens = false;
    board.card.data->scheduleSending();
    ctrl->TxTokenLowMark = 211;
    board.runRings();
    next = 0;
    for (const auto &one : sent)
        if (one.frame.size() == 100) {
            ASSERT_EQ(next++, one.frame[16]);
        }
    EXPECT_EQ(210u, next);
    expectAllResourcesFreed();
}

// The DMA is reset while the TX ring contains frames, and while an RX ring contains unread reports of returned tokens.
TEST_F(FastPathTx, DmaResetLosesOnlyUnsentFrames)
{
    for (const chip::Up reports : {chip::Up::Rx0, chip::Up::Rx1}) {
        board.card.data->token_ring = reports;
        const u32 before = sentFrameCount();
        for (u32 i = 0; i < 700; i++)
            sendDataPacket(100);
        board.kernel.run(10000);
        EXPECT_EQ(before + 700, sentFrameCount());
        EXPECT_EQ(CT_TOKEN_NUM - 700, board.tokensFree());

        VS54XXDMADisable(pAd);
        // these frames wrap around the end of the ring
        for (u32 i = 0; i < 600; i++)
            FullOffloadFrameTx(pAd, board.createEthernetPacket(100), QID_BE, 0);
        board.kernel.run(1000);
        for (u8 ring : {+QID_BE, +QID_BK, +QID_CTRL, +QID_RX, +QID_MGMT})
            VSMPRingCleanUp(pAd, ring);
        VS54XXDMAEnable(pAd);

        sendDataPacket(101);
        board.runRings();
        EXPECT_EQ(expected.back(), board.card.data->sent.back().frame);
        expectAllResourcesFreed();
    }
}

// All registers of a removed card read as ones. The driver must not take this for sent frames. When the test ends, the
// fixture checks that everything is freed.
TEST_F(FastPathTx, RemovedCardGetsNoMoreFrames)
{
    for (u32 i = 0; i < 300; i++)
        sendDataPacket(100);
    board.card.vanish();
    board.runRings(1000);
    EXPECT_EQ(300u, TX_RING_SIZE - 1 - count_free_tx_slots(pAd, 0));
    VSMPRingCleanUp(pAd, 0);
    VSMPRingCleanUp(pAd, QID_CTRL);
    VSMPRingCleanUp(pAd, QID_RX);
    EXPECT_EQ(CT_TOKEN_NUM - 300, board.tokensFree());

    flags_set(&pAd->Flags, fVSMP_ADAPTER_GONE);
    for (u32 i = 0; i < 2000; i++)
        sendDataPacket(100);
    EXPECT_EQ(2000u, pAd->FastPathTxQue.Number);
}

// Frames with an 802.11 header that the driver has built: a single frame, and fragments that share one packet.
TEST_F(FastPathTx, DriverBuiltHeaderAndPayloadAreSentAsOneFrame)
{
    const auto sendBuilt = [&](NDIS_PACKET *pkt, u8 frag_pos) {
        TX_BLK blk = {};
        blk.TxFrameType = TX_UNICAST_FRAME;
        blk.frag_pos = frag_pos;
        blk.cur_pkt = pkt;
        blk.pSrcBufData = pkt->data + 14;
        blk.SrcBufLen = pkt->len - 14;
        blk.WCID = RingBoard::STATION;
        blk.wifi_hdr_len = 26;
        blk.HdrPadLen = 2;
        blk.MpduHeaderLen = 26 + 8;
        for (u8 i = 0; i < 36; i++)
            blk.first_buf[32 + i] = u8(0x80 + i);
        BhOff pmf_mode;
        EXPECT_TRUE(CutThroughPktTx(pAd, &blk));
        reg_write(pAd, pAd->TxRing[0].RegCpuIdx, pAd->TxRing[0].TxCpuIdx);
    };
    NDIS_PACKET *pkt = board.createEthernetPacket(514);
    std::vector<u8> frame;
    for (u8 i = 0; i < 36; i++)
        if (i != 26 && i != 27) // bytes 26 and 27 are padding
            frame.push_back(u8(0x80 + i));
    frame.insert(frame.end(), pkt->data + 14, pkt->data + 514);

    ctrl->TxTokenLowMark = CT_TOKEN_NUM + 1;
    // Without a token this fragment is lost, but its packet is kept for the last fragment.
    sendBuilt(pkt, FRAG_FIRST);
    ctrl->TxTokenLowMark = 211;
    // the middle fragment is lost, too
    board.kernel.faults.allocation = 2;
    for (u8 position : {FRAG_FIRST, FRAG_MIDDLE, FRAG_LAST})
        sendBuilt(pkt, position);
    sendBuilt(board.createEthernetPacket(514), FRAG_NONE);
    board.runRings();
    ASSERT_EQ(3u, sentFrameCount());
    EXPECT_EQ(frame, board.card.data->sent[0].frame);
    EXPECT_EQ(frame, board.card.data->sent[1].frame);
    expectAllResourcesFreed();
}

// In a frame to the root access point, the driver replaces the source address by the link's own address. It does so
// only once, even if the frame has to wait for a token. If another packet shares the frame's data, the driver changes a
// copy.
TEST_F(FastPathTx, ClientLinkReplacesTheSourceAddress)
{
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[0];
    for (u8 i = 0; i < ADDR_LEN; i++)
        link.wdev.if_addr[i] = u8(0x10 + i);
    board.station.EntryType = ENTRY_TYPE_APCLI_ROOT;
    board.station.pApCli = &link;

    NDIS_PACKET *original = board.createEthernetPacket(100), *clone = kern::packet_clone(original);
    const std::vector<u8> before(original->data, original->data + 100);
    ctrl->TxTokenLowMark = CT_TOKEN_NUM + 1; // no token: the frame waits
    FullOffloadFrameTx(pAd, clone, QID_BE, 0);
    board.kernel.run(100);
    ctrl->TxTokenLowMark = 211;
    board.runRings();

    EXPECT_EQ(before, std::vector<u8>(original->data, original->data + 100));
    ASSERT_EQ(1u, sentFrameCount());
    const auto &sent = board.card.data->sent[0];
    EXPECT_EQ(RingBoard::STATION, sent.station) << "the chip can't find it by the destination";
    EXPECT_EQ(std::vector<u8>(link.wdev.if_addr, link.wdev.if_addr + 6), std::vector(&sent.frame[6], &sent.frame[12]));
    EXPECT_EQ(1u, link.counters.TxCount);
    VSMPFreeNdisPacket(pAd, original);

    // A frame over a repeater client gets the client's address, and resets the client's idle time.
    REPT_CLI_ENTRY client = {.FakeMac = {2, 4, 6, 8, 10, 12}};
    pAd->pRepeaterCliPool = &client;
    pAd->ApCfg.RepeaterEnable = 1;
    board.station.EntryType = ENTRY_TYPE_REPEATER_CLI;
    board.station.Activity = 479;
    FullOffloadFrameTx(pAd, board.createEthernetPacket(100), QID_BE, 0);
    board.runRings();
    ASSERT_EQ(2u, sentFrameCount());
    const auto &frame = board.card.data->sent[1].frame;
    EXPECT_EQ(std::vector<u8>({2, 4, 6, 8, 10, 12}), std::vector(&frame[6], &frame[12]));
    EXPECT_EQ(0u, board.station.Activity);
    EXPECT_EQ(200u, board.station.OneSecTxBytes);
}

// The burst is longer than the TX ring, so the driver's interrupt handlers have to free slots and continue the burst.
TEST(FastPathOnABoard, BurstLongerThanTheRingIsSentCompletely)
{
    Board board;
    ASSERT_EQ(0, board.open("vn0"));
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    pAd->ApCfg.MBSSID[0].wdev.ForbidTx = 0;
    add_test_station(pAd);
    EXPECT_EQ(0, board.set("vn0", "CtLowWaterMark=300"));
    EXPECT_EQ(600u, pAd->PktTokenCtrl->TxTokenHighMark);
    board.kernel.run(10000); // the firmware answers the last commands of the open
    const u64 held = board.kernel.ledger().packets;
    {
        BhOff burst;
        for (u32 i = 0; i < 3000; i++)
            board.kernel.send("vn0", station_frame(1500, u8(i)));
    }
    // The device queue has stopped whenever the ring was full.
    EXPECT_LT(0u, pAd->PktTokenCtrl->TxRingFullNum);
    EXPECT_TRUE(board.kernel.runUntil([&] { return board.chip().data->sent.size() == 3000; }, 1000000));
    EXPECT_TRUE(board.kernel.runUntil([&] { return board.kernel.ledger().packets == held; }, 10000));
    EXPECT_FALSE(kern::queue_stopped(board.kernel.device("vn0")));
    EXPECT_EQ(0, board.close("vn0"));
}

TEST(FastPathOnABoard, CardRemovedDuringABurstLeaksNothing)
{
    Board board;
    ASSERT_EQ(0, board.open("vn0"));
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    pAd->ApCfg.MBSSID[0].wdev.ForbidTx = 0;
    add_test_station(pAd);
    for (u32 i = 0; i < 4000; i++) {
        board.kernel.send("vn0", station_frame(1500));
        if (i == 1000)
            board.chip().vanish();
    }
    board.kernel.run(100000);
    board.close("vn0");
    EXPECT_EQ(0, board.kernel.unloadModule());
    EXPECT_EQ(kern::Ledger{}, board.kernel.ledger()) << board.kernel.describe({});
}
