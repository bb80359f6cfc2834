#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "tests/fixtures/one_card.h"

#include "platform/chip/data_path.h"

#include <cstring>
#include <gtest/gtest.h>
#include <utility>

static constexpr u8 STATION[] = {0x02, 0x11, 0x22, 0x33, 0x44, 0x55};

struct MgmtTx : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
    chip::DataPath &air = *card.qchip.data;
    u64 packets = 0;

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        card.kernel.run(10000);
        packets = card.kernel.ledger().packets;
        air.sent.clear();
    }
    void TearDown() override { EXPECT_EQ(packets, card.kernel.ledger().packets); }

    // Returns the last frame that the driver sends because of send(), or nothing.
    template <class Send>
    std::vector<u8> lastFrameSentBy(Send send)
    {
        air.sent.clear();
        send();
        card.kernel.run(10000);
        return air.sent.empty() ? std::vector<u8>() : air.sent.back().frame;
    }
    Status sendMgmtFrame(u8 fc0, const u8 *from, u8 queue = 0, const u8 *to = STATION)
    {
        FrameHeader header;
        MgtMacHeaderInit(pAd, &header, {}, 0, to, from, wdev.bssid);
        header.fc0 = fc0;
        header.fc1 = FC1_POWER_MGMT;
        return queue_mgmt_frame(pAd, queue, &header, sizeof header);
    }
};

TEST_F(MgmtTx, SequenceNumberQueueAndAckPolicyAreSet)
{
    pAd->mgmt_seq = 4095;
    std::vector<u8> frame = lastFrameSentBy([&] { EXPECT_EQ(STATUS_OK, sendMgmtFrame(FC_AUTH, wdev.if_addr)); });
    ASSERT_EQ(24u, frame.size());
    EXPECT_EQ(0, memcmp(&frame[4], STATION, 6));
    EXPECT_EQ(0, frame[1]) << "we never doze";
    EXPECT_NE(0, frame[2] | frame[3]) << "the acknowledgement takes its time";
    EXPECT_EQ(0xFFF0, frame[22] | frame[23] << 8);
    EXPECT_EQ(16, air.sent.back().queue);

    frame = lastFrameSentBy(
        [&] { EXPECT_EQ(STATUS_OK, sendMgmtFrame(FC_AUTH, wdev.if_addr, MM_QUEUE_DATA_RING | QID_VO)); });
    ASSERT_EQ(24u, frame.size());
    EXPECT_EQ(0, frame[22] | frame[23]);
    EXPECT_LT(air.sent.back().queue, 16) << "in order with the data";

    for (const u8 kind : {FC_PROBE_RSP, FC_PROBE_REQ}) {
        lastFrameSentBy([&] { EXPECT_EQ(STATUS_OK, sendMgmtFrame(kind, wdev.if_addr)); });
        EXPECT_EQ(kind == FC_PROBE_REQ, air.sent.back().no_ack) << "an answer is sent until it was heard";
    }
}

TEST_F(MgmtTx, FrameFromForeignAddressOrDuringChannelSwitchIsRefused)
{
    const auto nothing = [this](u8 fc0, const u8 *from) {
        return lastFrameSentBy([&] { EXPECT_NE(STATUS_OK, sendMgmtFrame(fc0, from)); }).empty();
    };
    EXPECT_TRUE(nothing(FC_AUTH, STATION)) << "not ours to send";
    EXPECT_NE(STATUS_OK, queue_mgmt_frame(pAd, 0, STATION, 6));

    const u8 channel = std::exchange(wdev.channel, 52);
    const u8 mode = std::exchange(pAd->Dot11_H.RDMode, RD_SWITCHING_MODE);
    EXPECT_TRUE(nothing(FC_ACTION, wdev.if_addr)) << "the channel is being left";
    EXPECT_EQ(24u, lastFrameSentBy([&] { EXPECT_EQ(STATUS_OK, sendMgmtFrame(FC_PROBE_REQ, wdev.if_addr)); }).size());
    wdev.channel = channel;
    pAd->Dot11_H.RDMode = mode;

    card.kernel.faults.allocation = 1;
    EXPECT_TRUE(nothing(FC_AUTH, wdev.if_addr));
    pAd->Flags |= fVSMP_ADAPTER_HALT_IN_PROGRESS;
    EXPECT_TRUE(nothing(FC_AUTH, wdev.if_addr));
    pAd->Flags &= ~u32(fVSMP_ADAPTER_HALT_IN_PROGRESS);
}

TEST_F(MgmtTx, DisassocCarriesReasonAndQosNullCarriesEosp)
{
    MAC_TABLE_ENTRY *entry = MacTableInsertEntry(pAd, STATION, &wdev, ENTRY_TYPE_STA_CLIENT);
    ASSERT_TRUE(entry);
    const FrameSender from = find_own_addresses_for_peer(pAd, entry);
    std::vector<u8> frame = lastFrameSentBy([&] {
        send_deauth_or_disassoc_frame(pAd, {FrameKind::Disassoc, STATION, from, 8, 0});
    });
    ASSERT_EQ(26u, frame.size());
    EXPECT_EQ(0xA0, frame[0]);
    EXPECT_EQ(0, memcmp(&frame[10], wdev.if_addr, 6));
    EXPECT_EQ(8, frame[24]);

    frame = lastFrameSentBy([&] { ignore_failure(send_action_frame(pAd, entry, 7, 0, u8(1))); });
    EXPECT_EQ((std::vector<u8>{7, 0, 1}), std::vector(frame.begin() + 24, frame.end()));
    EXPECT_EQ(entry->wcid, air.sent.back().station);

    frame = lastFrameSentBy([&] { VsmpEnqueueNullFrame(pAd, STATION, 0, 1, 0, TRUE, TRUE, 6); });
    ASSERT_EQ(26u, frame.size());
    EXPECT_EQ(0xC8, frame[0]);
    EXPECT_EQ(FC1_FROM_DS, frame[1]);
    EXPECT_EQ(0x16, frame[24]);
    EXPECT_EQ(24u, lastFrameSentBy([&] { VsmpEnqueueNullFrame(pAd, STATION, 0, 1, 0, FALSE, FALSE, 0); }).size());
    MacTableDeleteEntry(pAd, entry->wcid, STATION);
    EXPECT_TRUE(lastFrameSentBy([&] { VsmpEnqueueNullFrame(pAd, STATION, 0, 1, 0, TRUE, TRUE, 6); }).empty());
    card.kernel.run(10000);
}
