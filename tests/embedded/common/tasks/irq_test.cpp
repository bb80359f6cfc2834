#include "tests/fixtures/bare_adapter.h"

#include "ql_wifi/embedded/common/tasks/irq.h"
#include "ql_wifi/os/linux/log.h"

#include "platform/kernel/sched.h"

#include <gtest/gtest.h>

static constexpr u32 MAC_ENABLE_3 = 0x24658, MAC_STATUS_3 = 0x24654, MCU_STATUS = 0x4234;

// The driver after its start: all interrupt sources are enabled, and its interrupt handler is registered.
struct Irq : testing::Test {
    Irq()
    {
        pAd->Flags = fVSMP_ADAPTER_START_UP;
        pAd->int_enable_reg = 0xFFF01FF3;
        card.registers[RegisterCard::INT_MASK] = pAd->int_enable_reg;
        ignore_failure(VsmpNetTaskInit(pAd));
        kern::request_irq(board.pci->irq, handleCardInterrupt, true, "test", pAd);
    }
    ~Irq() override
    {
        kern::free_irq(board.pci->irq, pAd);
        VsmpNetTaskExit(pAd);
    }
    static int handleCardInterrupt(int, void *adapter)
    {
        VSMPHandleInterrupt(static_cast<VSMP_ADAPTER *>(adapter));
        return 1;
    }
    void raiseInterrupts(u32 sources)
    {
        card.writes.clear();
        card.raiseInterrupts(sources);
        kernel.run(100);
    }
    u32 chipInterruptMask() { return card.registers[RegisterCard::INT_MASK]; }

    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    RegisterCard &card = board.card;
    kern::Kernel &kernel = board.kernel;
};

// An interrupt source is masked until its tasklet has run, and is then enabled again.
TEST_F(Irq, RingInterruptIsUnmaskedAfterItsTasklet)
{
    DebugLevel = LOG_LOUD;
    for (u32 source :
         {INT_RX_0, INT_RX_1, INT_TX_0, INT_TX_1, INT_CTRL, INT_FWDL, INT_MGMT, INT_CTRL_2, INT_BCN, INT_BMC}) {
        pAd->TxDMACheckTimes = pAd->RxDMACheckTimes = 9;
        raiseInterrupts(source);
        char masked[32];
        snprintf(masked, sizeof masked, "4200=%x 4204=%x ", source, pAd->int_enable_reg & ~source);
        EXPECT_TRUE(card.writes.starts_with(masked)) << card.writes;
        EXPECT_EQ(pAd->int_enable_reg, chipInterruptMask());
        EXPECT_EQ(0u, pAd->int_pending | pAd->int_disable_mask | card.registers[RegisterCard::INT_SOURCE]);
        const bool rx = source & (INT_RX_0 | INT_RX_1);
        EXPECT_EQ(rx ? 0 : 9, pAd->RxDMACheckTimes);
        EXPECT_EQ(rx ? 9 : 0, pAd->TxDMACheckTimes);
    }
    EXPECT_TRUE(kernel.logged("-->rx_done_tasklet():"));
}

// Before the driver has started, the interrupt handler ignores all interrupts. While the driver stops, the handler
// accepts only INT_MAC_3, INT_RX_0, INT_RX_1 and INT_CTRL_2. Even if it ignores an interrupt, it must restore
// MAC_ENABLE_3: without pre-TBTT interrupts, beacons are not updated. It must also clear bRegAccessBlocked: otherwise
// it can't acknowledge the interrupt, and the line stays raised.
TEST_F(Irq, RefusedInterruptIsAcknowledgedAndKeepsPreTbttEnabled)
{
    const struct {
        u32 flags, source;
        u32 served; // sources that the handler has marked in int_pending
        bool blocked = false;
    } cases[] = {
        {0, INT_MAC_3 | INT_RX_0, 0},
        {fVSMP_ADAPTER_START_UP | fVSMP_ADAPTER_HALT_IN_PROGRESS, INT_TX_1, 0},
        {fVSMP_ADAPTER_START_UP | fVSMP_ADAPTER_HALT_IN_PROGRESS, INT_MAC_3 | INT_TX_1, INT_MAC_3},
        {fVSMP_ADAPTER_START_UP, INT_MAC_3, INT_MAC_3},
        {0, INT_RX_0, 0, true},
        {fVSMP_ADAPTER_START_UP | fVSMP_ADAPTER_HALT_IN_PROGRESS, INT_TX_1, 0, true},
    };
    for (auto &c : cases) {
        pAd->Flags = c.flags;
        pAd->int_pending = 0;
        pAd->bRegAccessBlocked = c.blocked;
        card.registers[MAC_ENABLE_3] = 0x80000001;
        card.registers[MAC_STATUS_3] = 1; // not the pre-TBTT interrupt (0x80000000), so no tasklet is scheduled
        raiseInterrupts(c.source);
        EXPECT_EQ(0u, card.registers[RegisterCard::INT_SOURCE]);
        EXPECT_EQ(0x80000001, card.registers[MAC_ENABLE_3]);
        EXPECT_EQ(c.served, pAd->int_pending);
        EXPECT_EQ(0u, pAd->int_disable_mask);
    }
}

TEST_F(Irq, InterruptStatusOfAllOnesMarksTheCardAsRemoved)
{
    card.gone = true;
    pAd->Flags |= fVSMP_ADAPTER_HALT_IN_PROGRESS;
    VSMPHandleInterrupt(pAd);
    EXPECT_EQ(fVSMP_ADAPTER_START_UP | fVSMP_ADAPTER_HALT_IN_PROGRESS, pAd->Flags & ~fVSMP_ADAPTER_INTERRUPT_ACTIVE);

    pAd->Flags = fVSMP_ADAPTER_START_UP;
    pAd->int_pending = 0;
    VSMPHandleInterrupt(pAd);
    EXPECT_EQ(fVSMP_ADAPTER_START_UP | fVSMP_ADAPTER_GONE, pAd->Flags);
    EXPECT_EQ(0u, pAd->int_pending);
}

// An interrupt that comes while its own tasklet runs must not be lost: the tasklet runs again.
TEST_F(Irq, InterruptDuringItsTaskletRunsTheTaskletAgain)
{
    static RegisterCard *device;
    static std::vector<u32> masks; // the chip's mask bit for INT_TX_1 at each run of the tasklet
    device = &card;
    static constexpr BOTTOM_HALF half{
        "ac1", &TASKLET_SET::ac1_dma_done_tasklet, INT_TX_1, BOTTOM_HALF::UNMASKS, {}, [](VSMP_ADAPTER *) {
            masks.push_back(device->registers[RegisterCard::INT_MASK] & INT_TX_1);
            if (masks.size() == 1)
                device->raiseInterrupts(INT_TX_1 | INT_CTRL_2); // INT_TX_1 is masked: only INT_CTRL_2 raises the line
            kern::udelay(1);
            return masks.size() == 2; // the second run reports that there is more work
        }};
    kern::tasklet_init(
        pAd->OS_Handle->tasklets.ac1_dma_done_tasklet,
        [](uptr adapter) { run_bottom_half(reinterpret_cast<VSMP_ADAPTER *>(adapter), half); }, uptr(pAd));

    raiseInterrupts(INT_TX_1);
    EXPECT_EQ((std::vector<u32>{0, 0, 0}), masks);
    EXPECT_EQ(pAd->int_enable_reg, chipInterruptMask());
}

TEST_F(Irq, InterruptMaskDuringHaltAndRecoveryDependsOnItsSource)
{
    const struct {
        u32 source;
        bool halt, recovery; // true: the tasklet refuses to run during a halt, or during an error recovery
    } cases[] = {{INT_RX_0, false, false}, {INT_RX_1, false, false}, {INT_CTRL_2, false, true},
                 {INT_TX_1, true, true},   {INT_CTRL, true, true},   {INT_BCN, true, false}};
    for (auto &c : cases) {
        for (const bool recovery : {false, true}) {
            kern::local_bh_disable(); // the handler runs now, and the tasklet only after halt or recovery has begun
            card.raiseInterrupts(c.source);
            kern::udelay(1);
            if (recovery)
                pAd->SerCurStat = SER_STAT_STOP_PDMA_DONE;
            else
                pAd->Flags |= fVSMP_ADAPTER_HALT_IN_PROGRESS;
            kern::local_bh_enable();

            // A tasklet that refuses to run leaves its source masked in the chip, and marked in int_pending.
            const bool refused = recovery ? c.recovery : c.halt;
            EXPECT_EQ(refused ? 0 : c.source, chipInterruptMask() & c.source) << std::hex << c.source;
            EXPECT_EQ(refused ? c.source : 0, pAd->int_pending);
            EXPECT_EQ(0u, pAd->int_disable_mask);

            card.registers[RegisterCard::INT_MASK] = pAd->int_enable_reg;
            pAd->SerCurStat = SER_STAT_IDLE;
            pAd->Flags = fVSMP_ADAPTER_START_UP;
            pAd->int_pending = 0;
        }
    }
}

// INT_MCU reports both errors and changes of the chip's ownership. It must stay enabled after each of them.
TEST_F(Irq, McuInterruptStaysEnabledAfterOwnershipAndErrors)
{
    card.registers[0x2204] = 16;
    for (const u32 cause : {0x1u, 0x4u, 0x5u}) {
        pAd->bDrvOwn = 0;
        kernel.log.clear();
        card.registers[MCU_STATUS] = cause;
        raiseInterrupts(INT_MCU);
        EXPECT_EQ(cause & 1, pAd->bDrvOwn);
        EXPECT_EQ(cause & ~1u, card.registers[MCU_STATUS]);
        EXPECT_EQ(0u, pAd->ser_int_status);
        EXPECT_EQ(pAd->int_enable_reg, chipInterruptMask());
        EXPECT_EQ(cause & 4 ? 1 : 0, kernel.countLogged("VSMPHandleInterrupt,::E  R  , status="));
        EXPECT_EQ(cause & 4 ? 1 : 0, kernel.countLogged("::E  R\t, 0x8206c06C="));
    }
}

TEST_F(Irq, AllInterruptsAreUnmaskedAfterAnInterruptStorm)
{
    static u32 left;
    left = 2000;
    static kern::Event storm;
    static RegisterCard *device;
    device = &card;
    card.registers[MAC_ENABLE_3] = 0x80000000;
    storm = {[](void *) {
        constexpr u32 broken_for_good = INT_TX_COHERENT | INT_RX_COHERENT;
        device->registers[MAC_STATUS_3] = 0x80000000;
        device->raiseInterrupts((left * 2654435761u) & 0xFFF01FF3 & ~broken_for_good);
        if (--left)
            kern::schedule_event_in(storm, left % 4);
    }};
    kern::schedule_event_in(storm, 1);
    DebugCategory = 0;
    ASSERT_TRUE(kernel.runUntil([] { return left == 0; }, 1'000'000));
    kernel.run(100);

    EXPECT_EQ(0u, card.registers[RegisterCard::INT_SOURCE]);
    EXPECT_EQ(0u, pAd->int_disable_mask);
    EXPECT_EQ(pAd->int_enable_reg, chipInterruptMask());
    EXPECT_EQ(0x80000000, card.registers[MAC_ENABLE_3]);

    raiseInterrupts(INT_RX_COHERENT);
    EXPECT_EQ(INT_RX_COHERENT, pAd->int_disable_mask);
}
