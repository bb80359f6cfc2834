#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"

#include "ql_wifi/entry/pci.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/packet.h"

#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

TEST(ChipOwnership, ProbeSucceedsWithoutTheOwnershipInterrupt)
{
    Board board({.load_driver = false});
    board.chip().settings.silent_ownership = true;
    board.kernel.loadModule(ql5290_module);
    EXPECT_TRUE(board.kernel.device("vn0"));
}

// A simulated processor hangs until it was reset "needed" times. window: base address of the register window.
static u32 window, resets, needed;

TEST(ChipOwnership, WatchdogResetsAHungProcessorUpToThreeTimes)
{
    BareAdapter bare;
    bare.pAd->MACVersion = CHIP_REV_E3;
    bare.pAd->chipOps.IoWrite32Hook = [](const VSMP_ADAPTER *, u32 offset, u32 value) {
        if (offset == REG_REMAP_1)
            window = value & ~0x3FFFFu;
        resets += window + offset - 0x40000 == 0x81080044 && value == 0x1209;
    };
    bare.pAd->chipOps.IoRead32Hook = [](const VSMP_ADAPTER *, u32 offset) {
        return offset == REG_REMAP_1 ? window : u32(resets < needed);
    };
    for (needed = 0; needed <= 4; needed++) {
        bare.pAd->bDrvOwn = 0;
        window = resets = 0;
        EXPECT_EQ(needed <= 3 ? 0 : 1, DriverOwn(bare.pAd)) << needed;
        EXPECT_EQ(needed <= 3 ? needed : 3, resets);
    }
}

TEST(ChipOwnership, RepeatedReleaseWritesTheRegisterOnce)
{
    BareAdapter bare;
    bare.pAd->MACVersion = CHIP_REV_E3;
    bare.card.registers[0x41F0] = 1;

    bare.pAd->bDrvOwn = 1;
    EXPECT_EQ(0, DriverOwn(bare.pAd));
    EXPECT_EQ("", bare.card.writes);
    FwOwn(bare.pAd);
    FwOwn(bare.pAd);
    EXPECT_EQ("41f0=1 ", bare.card.writes);
}

TEST(ChipOwnership, EarlyRevisionIsPolledInsteadOfTheInterrupt)
{
    BareAdapter bare;
    static u32 asked;
    asked = 0;
    bare.pAd->chipOps.IoWrite32Hook = [](const VSMP_ADAPTER *, u32 offset, u32) { asked += offset == 0x4000; };
    bare.pAd->chipOps.IoRead32Hook = [](const VSMP_ADAPTER *, u32 offset) { return u32(offset == 0x4234 && asked); };
    EXPECT_EQ(0, DriverOwn(bare.pAd));
    EXPECT_EQ(1u, asked);

    static u32 answer;
    bare.pAd->chipOps.IoRead32Hook = [](const VSMP_ADAPTER *, u32) { return answer; };
    for (u32 no_notice : {0u, 0xFFFFFFFFu}) { // no answer, or the all-ones value of a removed card
        answer = no_notice;
        bare.pAd->bDrvOwn = 0;
        EXPECT_EQ(1, DriverOwn(bare.pAd)) << answer;
    }
}

TEST(DmaMapping, RepeatedMappingOfAPayloadReturnsTheSameAddress)
{
    BareAdapter bare;
    constexpr u32 size = 64;
    NDIS_PACKET *pkt = VsmpOSNetPktAlloc(bare.pAd, size);
    TX_BLK block{};
    block.pSrcBufData = pkt->data;
    block.SrcBufLen = size;

    const u32 pa = VsmpDrvPciMapSingle(bare.pAd, &block, 0, MAP_TX_BLK, OS_DMA_TO_DEVICE);
    EXPECT_NE(0u, pa);
    EXPECT_EQ(pa, VsmpDrvPciMapSingle(bare.pAd, &block, 0, MAP_TX_BLK, OS_DMA_TO_DEVICE));
    EXPECT_EQ(1u, bare.kernel.ledger().mapped_to);
    linux_pci_unmap_single(bare.pci, pa, size, OS_DMA_TO_DEVICE);
    VSMPFreeNdisPacket(bare.pAd, pkt);
}
