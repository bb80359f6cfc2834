#include "tests/fixtures/ring_board.h"

#include "ql_wifi/embedded/common/interfaces/net_device.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"

#include <gtest/gtest.h>

struct CutThrough : testing::Test {
    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;

    // Returns the token of a new packet without a DMA mapping.
    u16 takeToken(u8 type = CT_TYPE_DATA)
    {
        NDIS_PACKET *pkt = board.createEthernetPacket(60);
        const u16 token = cut_through_tx_enq(ctrl, pkt, type, 0, 0);
        if (token == CT_TOKEN_NONE)
            VSMPFreeNdisPacket(pAd, pkt);
        return token;
    }
    // Returns the type of the token's packet (CT_TYPE_*), or -1 if the token had none.
    int returnToken(u32 token)
    {
        u8 type = 0;
        NDIS_PACKET *pkt = cut_through_tx_deq(ctrl, token, &type);
        VSMPFreeNdisPacket(pAd, pkt);
        return pkt ? type : -1;
    }
};

TEST_F(CutThrough, TokensAreReusedInTheOrderOfTheirReturn)
{
    for (u32 i = 0; i < CT_TOKEN_NUM; i++)
        ASSERT_EQ(i, takeToken(i % 2 ? CT_TYPE_MGMT : CT_TYPE_DATA));
    EXPECT_EQ(CT_TOKEN_NONE, takeToken());

    EXPECT_EQ(CT_TYPE_MGMT, returnToken(7));
    EXPECT_EQ(CT_TYPE_MGMT, returnToken(3));
    EXPECT_EQ(CT_TYPE_DATA, returnToken(4000));
    EXPECT_EQ(-1, returnToken(7)) << "reported twice";
    EXPECT_EQ(-1, returnToken(CT_TOKEN_NUM)) << "no such token";
    EXPECT_EQ(3u, board.tokensFree());
    for (u16 expected : {7, 3, 4000, +CT_TOKEN_NONE})
        EXPECT_EQ(expected, takeToken());

    for (u32 round = 0; round < 3; round++)
        for (u32 i = 0; i < 2000; i++) {
            ASSERT_NE(-1, returnToken(i));
            ASSERT_EQ(i, takeToken());
        }
}

// A device queue wakes only when both ring slots and tokens are free. If it woke earlier, it would stop again at once.
// If it did not wake then, the device could never send again.
TEST_F(CutThrough, DeviceQueueWakesWhenSlotsAndTokensAreFree)
{
    const auto stopped = [&] { return kern::queue_stopped(board.dev); };
    kern::queue_start(board.dev);
    cut_through_tx_flow_block(ctrl, board.dev, CT_BLOCK_RING_FULL, TRUE, 0);
    const std::size_t blocks = board.kernel.ledger().blocks;
    kern::queue_wake(board.dev); // as when the device's interface goes up again
    cut_through_tx_flow_block(ctrl, board.dev, CT_BLOCK_NO_TOKEN, TRUE, 0);
    EXPECT_TRUE(stopped());
    EXPECT_EQ(blocks, board.kernel.ledger().blocks) << "a second reason takes no more memory";
    EXPECT_TRUE(cut_through_tx_state(ctrl, CT_BLOCK_RING_FULL | CT_BLOCK_NO_TOKEN, CT_BOTH_RINGS));
    EXPECT_FALSE(cut_through_tx_state(ctrl, CT_BLOCK_RING_FULL, 1));

    cut_through_tx_flow_block(ctrl, nullptr, CT_BLOCK_RING_FULL, FALSE, 0);
    EXPECT_TRUE(stopped());
    wake_devices_when_tokens_are_free(ctrl);
    EXPECT_FALSE(stopped());
}

// The driver needs a record of each stopped device queue to wake it again. Without memory for the record, the queue
// must not stop.
TEST_F(CutThrough, DeviceQueueKeepsRunningWhenAllocationFails)
{
    kern::queue_start(board.dev);
    board.kernel.faults.allocation = 1;
    cut_through_tx_flow_block(ctrl, board.dev, CT_BLOCK_RING_FULL, TRUE, 1);
    EXPECT_FALSE(kern::queue_stopped(board.dev));
}

TEST_F(CutThrough, RemainingDeviceQueueWakesAfterAnotherIsDeleted)
{
    NetDevice *second = VsmpOSNetDevCreate(0, nullptr, IOCTL_IF_TYPE_MBSS, 0, sizeof(NET_DEV_PRIV), "vn");
    VsmpOsSetNetDevPriv(second, pAd);
    const NET_DEV_HOOK hook = {.priv_flags = IOCTL_IF_TYPE_MBSS};
    ASSERT_EQ(0, VsmpOSNetDevAttach(OPMODE_AP, second, &hook));
    for (NetDevice *dev : {second, board.dev})
        cut_through_tx_flow_block(ctrl, dev, CT_BLOCK_RING_FULL, TRUE, 0);

    VsmpOSNetDevProtect(1);
    VsmpOSNetDevDetach(second);
    VsmpOSNetDevProtect(0);
    VsmpOSNetDevFree(second);
    cut_through_tx_flow_block(ctrl, nullptr, CT_BLOCK_RING_FULL, FALSE, 0);
    EXPECT_FALSE(kern::queue_stopped(board.dev));
}

TEST_F(CutThrough, TokenWaterMarksAreClamped)
{
    const struct {
        const char *text;
        u32 low, tx_high, rx_high;
    } cases[] = {{"100", 100, 200, 200}, {"2048", 2047, 4094, 3583}, {"0", 1, 2, 2}, {"-5", 1, 2, 2}};
    for (auto &c : cases) {
        char text[8];
        strcpy(text, c.text);
        EXPECT_EQ(TRUE, Set_CtLowWaterMark_Proc(pAd, text));
        EXPECT_EQ(c.low, ctrl->TxTokenLowMark) << c.text;
        EXPECT_EQ(c.low, ctrl->RxTokenLowMark) << c.text;
        EXPECT_EQ(c.tx_high, ctrl->TxTokenHighMark) << c.text;
        EXPECT_EQ(c.rx_high, ctrl->RxTokenHighMark) << c.text;
    }
}

TEST_F(CutThrough, DumpShowsFreeAndUsedTokens)
{
    takeToken();
    dump_ct_token_list(ctrl, 1);
    EXPECT_TRUE(board.kernel.logged("\tFree ID Head/Tail = 1/4096"));
    EXPECT_TRUE(board.kernel.logged("\t\tID[1]=1 ID[2]=2 "));
    EXPECT_EQ(1u, board.kernel.countLogged("\t\tPktToken["));
}
