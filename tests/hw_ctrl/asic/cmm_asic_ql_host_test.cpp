#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"

#include "platform/chip/mac_tables.h"
#include "platform/kernel/sched.h"

#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

TEST(HostDma, TxAndRxAreEnabledSeparately)
{
    BareAdapter bare;
    const struct {
        u32 version, path;
        u8 enable;
        u32 before, after;
    } cases[] = {
        {CHIP_REV_E3, PDMA_TX, 1, 0, 0x00000C71},      {CHIP_REV_E3, PDMA_RX, 1, 0, 0x00000C34},
        {CHIP_REV_E3, PDMA_TX_RX, 1, 0, 0x04400E75},   {0, PDMA_TX_RX, 1, 0, 0x00000C75},
        {CHIP_REV_E3, PDMA_TX, 0, ~0u, 0xFFFFFBFE},    {CHIP_REV_E3, PDMA_RX, 0, ~0u, 0xFFFFFBFB},
        {CHIP_REV_E3, PDMA_TX_RX, 0, ~0u, 0xFFFFFBFA}, {CHIP_REV_E3, 3, 1, 0x55, 0x55},
    };
    for (auto &c : cases) {
        bare.pAd->MACVersion = c.version;
        bare.card.registers[REG_DMA_GLO_CFG] = c.before;
        QlAsicSetWPDMA(bare.pAd, c.path, c.enable, 3);
        EXPECT_EQ(c.after, bare.card.registers[REG_DMA_GLO_CFG]) << "path " << c.path << ", " << int(c.enable);
    }
}

TEST(HostDma, RemovedCardIsNotPolledForIdle)
{
    BareAdapter bare;
    bare.card.registers[REG_DMA_GLO_CFG] = 8;
    const auto waited = [&] {
        const u64 start = kern::now_us();
        EXPECT_EQ(0, QlAsicWaitPDMAIdle(bare.pAd, 10, 1000));
        return kern::now_us() - start;
    };
    EXPECT_GE(waited(), 10000u);
    bare.pAd->Flags |= fVSMP_ADAPTER_NIC_NOT_EXIST;
    EXPECT_LT(waited(), 100u);
}

// The chip clears the counter when it is read, and several functions read it.
TEST(ChannelBusyTime, CounterAccumulatesForAllReaders)
{
    OneCard card;
    ignore_failure(AsicGetChBusyCnt(card.pAd, 0));
    const u32 start = AsicGetChBusyCnt(card.pAd, 0);
    card.qchip.mac->addToMibCounter(0, 0x48, 1000);
    EXPECT_EQ(start + 1000, AsicGetChBusyCnt(card.pAd, 0));
    EXPECT_EQ(start + 1000, AsicGetChBusyCnt(card.pAd, 0)) << "the second reader sees it as well";
    card.qchip.mac->addToMibCounter(0, 0x48, 500);
    EXPECT_EQ(start + 1500, AsicGetChBusyCnt(card.pAd, 0));
}
