#include "ql_wifi/embedded/common/tasks/irq.h"

#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/rings/ring_monitor.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/start_stop/ser.h"
#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"
#include "ql_wifi/embedded/tx_rx/wdev_rx.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/text.h"

#include <utility>

// --- interrupt masks. The callers have disabled interrupts ------------------------------------------------

static u32 write_interrupt_mask(VSMP_ADAPTER *pAd)
{
    const u32 enabled = pAd->int_enable_reg & ~pAd->int_disable_mask;
    reg_write(pAd, REG_INT_MASK, enabled);
    return enabled;
}

static void mask_interrupt_sources(VSMP_ADAPTER *pAd, u32 sources)
{
    pAd->int_disable_mask |= sources;
    write_interrupt_mask(pAd);
    if (pAd->bRegAccessBlocked || reg_read(pAd, REG_INT_MASK) == 0)
        flags_clear(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
}

static void unmask_interrupt_sources(VSMP_ADAPTER *pAd, u32 sources)
{
    pAd->int_disable_mask &= ~sources;
    if (write_interrupt_mask(pAd))
        flags_set(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
}

static void schedule(VSMP_ADAPTER *pAd, Tasklet TASKLET_SET::*tasklet)
{
    kern::tasklet_schedule(pAd->OS_Handle->tasklets.*tasklet);
}

// --- bottom halves ------------------------------------------------------------------------------------------

void run_bottom_half(VSMP_ADAPTER *pAd, const BOTTOM_HALF &half)
{
    if (half.first && half.first(pAd, half))
        return;
    if (flags_any(&pAd->Flags, half.refusal.flags) || (half.refusal.recovery && IsStopingPdma(&pAd->SerCurStat))) {
        IrqOff off;
        pAd->int_disable_mask &= ~half.source; // the chip's mask changes with the next write to REG_INT_MASK
        return;
    }

    {
        IrqOff off;
        pAd->int_pending &= ~half.source;
    }
    const bool more = half.work && half.work(pAd);

    IrqOff off;
    // If work is left or the source has fired again, the source stays masked, and the tasklet runs again.
    if (more || (pAd->int_pending & half.source)) {
        if (half.again.category)
            LOG(half.again.category, half.again.level, "<--%s():pAd->int_pending=0x%x, bReschedule=%d\n", half.name,
                pAd->int_pending, more);
        schedule(pAd, half.tasklet);
    } else if (half.end == BOTTOM_HALF::UNMASKS) {
        unmask_interrupt_sources(pAd, half.source);
    }
}

// Delivers the frames that have waited too long in reorder lists: ba_timeout_monitor() schedules the receive tasklet
// for them. True: there was no receive interrupt, so the tasklet has nothing else to do.
static bool flush_reorder_timeouts(VSMP_ADAPTER *pAd, const BOTTOM_HALF &half)
{
    LOG(LOG_INT, LOG_LOUD, "-->%s():\n", half.name);
    if (!pAd->ba_flush_pending)
        return false;
    ba_timeout_flush(pAd);
    return !((pAd->int_pending | pAd->int_disable_mask) & INT_RX_0);
}

template <u32 RingSet>
static bool handle_tx_ring_dma_done(VSMP_ADAPTER *pAd)
{
    return VSMPHandleTxRingDmaDoneInterrupt(pAd, RingSet);
}

static bool log_mac_interrupt(VSMP_ADAPTER *, const BOTTOM_HALF &half)
{
    LOG(LOG_INT, LOG_LOUD, "-->%s()\n", half.name);
    return false;
}

static bool log_pre_tbtt_during_halt(VSMP_ADAPTER *pAd, const BOTTOM_HALF &half)
{
    if (flags_any(&pAd->Flags, half.refusal.flags))
        LOG(LOG_INT, LOG_LOUD, "<--%s():HALT in progress(Flags=%lu)!\n", half.name, pAd->Flags);
    return false;
}

static bool update_beacons_and_schedule_tbtt(VSMP_ADAPTER *pAd)
{
    VSMPHandlePreTBTTInterrupt(pAd);
    return false;
}

static bool forward_recovery_event(VSMP_ADAPTER *pAd)
{
    u32 status;
    {
        IrqLock guard{pAd->ser_status_lock};
        status = pAd->ser_int_status;
        pAd->ser_int_status = 0;
    }
    VSMP_MAC_RECOVERY(pAd, status);
    return false;
}

// Unmasks INT_MCU, which handle_mcu_interrupt() masks when the chip reports that the driver now owns it. If an error
// recovery is pending, INT_MCU stays masked until ser_tasklet unmasks it.
static bool unmask_mcu_unless_recovering(VSMP_ADAPTER *pAd)
{
    IrqLock guard{pAd->ser_status_lock};
    if (!pAd->ser_int_status)
        pAd->int_disable_mask &= ~INT_MCU;
    return false;
}

static bool dequeue_tx_packets(VSMP_ADAPTER *pAd)
{
    dequeue_all_tx_queues(pAd);
    return false;
}

static bool update_bss_load_and_csa_count(VSMP_ADAPTER *pAd)
{
    if (pAd->OpMode != OPMODE_AP)
        return false;
    QBSS_LoadUpdate(pAd, 0);
    if (is_channel_switch_announced(pAd))
        ChannelSwitchingCountDownProc(pAd);
    return false;
}

static constexpr BOTTOM_HALF_REFUSAL NEVER{};
static constexpr BOTTOM_HALF_REFUSAL ABSENT{fVSMP_ADAPTER_NIC_NOT_EXIST, false};
static constexpr BOTTOM_HALF_REFUSAL ABSENT_OR_RECOVERING{fVSMP_ADAPTER_NIC_NOT_EXIST, true};
static constexpr BOTTOM_HALF_REFUSAL GONE{fVSMP_ADAPTER_GONE, false};
static constexpr BOTTOM_HALF_REFUSAL GONE_OR_RECOVERING{fVSMP_ADAPTER_GONE, true};
static constexpr LOG_TARGET LOUD{LOG_INT, LOG_LOUD}, ALWAYS{LOG_HIF, LOG_OFF};

// clang-format off
#define TASKLET(tasklet) #tasklet, &TASKLET_SET::tasklet
static constexpr auto UNMASKS = BOTTOM_HALF::UNMASKS, LEAVES_MASK = BOTTOM_HALF::LEAVES_MASK;
static constexpr BOTTOM_HALF kBottomHalves[] = {
    {TASKLET(rx_done_tasklet),       INT_RX_0,    UNMASKS,     ABSENT,      vsmp_rx_done_handle, flush_reorder_timeouts},
    {TASKLET(rx1_done_tasklet),      INT_RX_1,    UNMASKS,     ABSENT,      RxRing1DoneInterruptHandle},
    {TASKLET(ac0_dma_done_tasklet),  INT_TX_0,    UNMASKS,     GONE_OR_RECOVERING,   handle_tx_ring_dma_done<0x1>, {}, LOUD},
    {TASKLET(ac1_dma_done_tasklet),  INT_TX_1,    UNMASKS,     GONE_OR_RECOVERING,   handle_tx_ring_dma_done<0x2>},
    {TASKLET(bmc_dma_done_tasklet),  INT_BMC,     UNMASKS,     GONE_OR_RECOVERING,   handle_tx_ring_dma_done<0x40>, {}, LOUD},
    {TASKLET(ctrl_dma_done_tasklet), INT_CTRL,    UNMASKS,     GONE_OR_RECOVERING,   VSMPHandleTxRing8DmaDoneInterrupt},
    {TASKLET(ctrl2_dma_done_tasklet), INT_CTRL_2, UNMASKS,     ABSENT_OR_RECOVERING, VSMPHandleTxRing8DmaDoneInterrupt},
    {TASKLET(fwdl_dma_done_tasklet), INT_FWDL,    UNMASKS,     GONE_OR_RECOVERING,   VSMPHandleFwDwloCmdRingDmaDoneInterrupt},
    {TASKLET(mgmt_dma_done_tasklet), INT_MGMT,    UNMASKS,     GONE_OR_RECOVERING,   VSMPHandleMgmtRingDmaDoneInterrupt},
    {TASKLET(bcn_dma_done_tasklet),  INT_BCN,     UNMASKS,     GONE,        VSMPHandleBcnDmaDoneInterrupt},
    {TASKLET(ql_mac_int_0_tasklet),  INT_MAC_0,   UNMASKS,     GONE,        nullptr, log_mac_interrupt, LOUD},
    {TASKLET(ql_mac_int_1_tasklet),  INT_MAC_1,   UNMASKS,     GONE,        nullptr, log_mac_interrupt, LOUD},
    {TASKLET(ql_mac_int_2_tasklet),  INT_MAC_2,   UNMASKS,     GONE,        nullptr, log_mac_interrupt, ALWAYS},
    // For INT_MAC_3, handle_pre_tbtt() has already unmasked the source.
    {TASKLET(ql_mac_int_3_tasklet),  INT_MAC_3,   LEAVES_MASK, GONE,        update_beacons_and_schedule_tbtt, log_pre_tbtt_during_halt},
    {TASKLET(ql_mac_int_4_tasklet),  INT_MAC_4,   UNMASKS,     GONE,        nullptr, log_mac_interrupt, LOUD},
    {TASKLET(ser_tasklet),           INT_MCU,     UNMASKS,     NEVER,       forward_recovery_event},
    {TASKLET(drv_own_tasklet),       INT_DRV_OWN, UNMASKS,     NEVER,       unmask_mcu_unless_recovering},
    {TASKLET(fifo_stat_tasklet),     0,           UNMASKS,     GONE},
    {TASKLET(tbtt_tasklet),          0,           LEAVES_MASK, NEVER,       update_bss_load_and_csa_count},
    {TASKLET(dequeue_tasklet),       0,           LEAVES_MASK, NEVER,       dequeue_tx_packets},
    {TASKLET(null_tasklet),          0,           LEAVES_MASK, NEVER},
};
#undef TASKLET
// clang-format on
static_assert(std::size(kBottomHalves) * sizeof(Tasklet) == sizeof(TASKLET_SET), "a tasklet has no row");

template <std::size_t Row>
static void run_tasklet_of_row(uptr data)
{
    run_bottom_half(reinterpret_cast<VSMP_ADAPTER *>(data), kBottomHalves[Row]);
}

template <std::size_t... Row>
static void init_tasklets(VSMP_ADAPTER *pAd, std::index_sequence<Row...>)
{
    (kern::tasklet_init(pAd->OS_Handle->tasklets.*kBottomHalves[Row].tasklet, run_tasklet_of_row<Row>, uptr(pAd)), ...);
}

Status VsmpNetTaskInit(VSMP_ADAPTER *pAd)
{
    init_tasklets(pAd, std::make_index_sequence<std::size(kBottomHalves)>{});
    return STATUS_OK;
}

void VsmpNetTaskExit(VSMP_ADAPTER *pAd)
{
    for (const BOTTOM_HALF &half : kBottomHalves)
        kern::tasklet_kill(pAd->OS_Handle->tasklets.*half.tasklet);
}

// --- the hard interrupt handler. Interrupts are disabled ----------------------------------------------------

static constexpr char kHandler[] = "VSMPHandleInterrupt";

// The MAC's interrupts come in five groups, one for each source INT_MAC_0 to INT_MAC_4. Each group has a status
// register and an enable register.
static constexpr u32 mac_status_reg(u32 group) { return 0x2463C + 8 * group; }
static constexpr u32 mac_enable_reg(u32 group) { return 0x24640 + 8 * group; }
static constexpr u32 PRE_TBTT = 0x80000000; // a bit of group 3

// Logs the interrupts of a group that have fired, and disables them, because the driver does not use them.
static void disable_fired_mac_interrupts(VSMP_ADAPTER *pAd, u32 group, const char *text)
{
    const u32 fired = reg_read(pAd, mac_status_reg(group));
    reg_write(pAd, mac_enable_reg(group), reg_read(pAd, mac_enable_reg(group)) & ~fired);
    LOG(LOG_HIF, LOG_OFF, text, kHandler, fired);
}

struct RING_SOURCE {
    u32 source;
    Tasklet TASKLET_SET::*tasklet;
    bool late; // true: the handler masks this source at the end, together with others in one register write
};
static constexpr RING_SOURCE kBeaconRings[] = {
    {INT_BCN, &TASKLET_SET::bcn_dma_done_tasklet},
    {INT_BMC, &TASKLET_SET::bmc_dma_done_tasklet},
};
static constexpr RING_SOURCE kRings[] = {
    {INT_MGMT, &TASKLET_SET::mgmt_dma_done_tasklet},  {INT_RX_0, &TASKLET_SET::rx_done_tasklet, true},
    {INT_RX_1, &TASKLET_SET::rx1_done_tasklet, true}, {INT_CTRL_2, &TASKLET_SET::ctrl2_dma_done_tasklet},
    {INT_FWDL, &TASKLET_SET::fwdl_dma_done_tasklet},  {INT_CTRL, &TASKLET_SET::ctrl_dma_done_tasklet},
    {INT_TX_1, &TASKLET_SET::ac1_dma_done_tasklet},   {INT_TX_0, &TASKLET_SET::ac0_dma_done_tasklet, true},
};

// Schedules the tasklet of each ring that has fired. Returns the sources that the caller masks together, in one
// register write. The table of rings is a template parameter, so that the compiler can unroll the loop.
template <const auto &Rings>
static inline u32 handle_ring_interrupts(VSMP_ADAPTER *pAd, u32 status)
{
    u32 late = 0;
#pragma GCC unroll 8
    for (const RING_SOURCE &ring : Rings) {
        if (!(status & ring.source))
            continue;
        if (ring.source & (INT_RX_0 | INT_RX_1))
            pAd->RxDMACheckTimes = pAd->RxPseCheckTimes = 0;
        else
            pAd->TxDMACheckTimes = 0;

        if (!(pAd->int_disable_mask & ring.source)) {
            if (ring.late)
                late |= ring.source;
            else
                mask_interrupt_sources(pAd, ring.source);
            schedule(pAd, ring.tasklet);
        }
        pAd->int_pending |= ring.source;
    }
    return late;
}

static void handle_driver_ownership(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HIF, LOG_OFF, "%s::DriverOwn = TRUE\n", kHandler);
    pAd->bDrvOwn = 1;
    schedule(pAd, &TASKLET_SET::drv_own_tasklet);
}

static void handle_mcu_interrupt(VSMP_ADAPTER *pAd)
{
    constexpr u32 ownership = 0x1;
    const u32 cause = reg_read(pAd, REG_MCU_INT_STATUS);
    if (cause & SER_EVENT_MASK) {
        mask_interrupt_sources(pAd, INT_MCU);
        {
            IrqLock guard{pAd->ser_status_lock};
            pAd->ser_int_status = cause;
        }
        schedule(pAd, &TASKLET_SET::ser_tasklet);
        LOG(LOG_ANY, LOG_OFF, "%s,::E  R  , status=0x%08X\n", kHandler, cause);
        VSMPHandleInterruptSerDump(pAd);
    }
    if (cause & ownership) {
        mask_interrupt_sources(pAd, INT_MCU);
        reg_write(pAd, REG_MCU_INT_STATUS, cause & ~ownership);
        handle_driver_ownership(pAd);
    }
}

// False: the handler has nothing to do. The driver has not started, the card is gone, or the driver is halting and
// needs none of the fired sources. During a halt, *status keeps only the sources that the halt still needs.
static bool unblock_registers_and_filter_status(VSMP_ADAPTER *pAd, u32 *status)
{
    constexpr u32 during_halt = INT_MAC_3 | INT_RX_0 | INT_RX_1 | INT_CTRL_2;
    // Allows register access, even if this function returns false. While access is blocked, the handler can't
    // acknowledge a source, and the interrupt line would stay raised for ever.
    pAd->bRegAccessBlocked = 0;
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP))
        return false;
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS)) {
        *status &= during_halt;
        if (*status == 0)
            return false;
    }
    if (*status == 0xFFFFFFFF) { // a removed card reads as all ones
        flags_set(&pAd->Flags, fVSMP_ADAPTER_GONE);
        return false;
    }
    return true;
}

struct MAC_GROUP {
    u32 fired, enabled;
};

static void handle_pre_tbtt(VSMP_ADAPTER *pAd, MAC_GROUP group)
{
    const bool idle = !(pAd->int_disable_mask & INT_MAC_3);
    if (idle)
        mask_interrupt_sources(pAd, INT_MAC_3);
    reg_write(pAd, mac_enable_reg(3), group.enabled);
    if (idle) {
        if (group.fired & PRE_TBTT)
            schedule(pAd, &TASKLET_SET::ql_mac_int_3_tasklet);
        unmask_interrupt_sources(pAd, INT_MAC_3);
    }
    pAd->int_pending |= INT_MAC_3;
}

// Logs a DMA coherence error. The driver can't repair the error, so the source stays masked.
static void mask_coherent_error(VSMP_ADAPTER *pAd, u32 source, const char *text)
{
    LOG(LOG_HIF, LOG_ERROR, text);
    VSMPHandleRxCoherentInterrupt(pAd);
    mask_interrupt_sources(pAd, source);
}

static void handle_interrupt_sources(VSMP_ADAPTER *pAd, u32 status, MAC_GROUP pre_tbtt)
{
    if (status & INT_MAC_0)
        disable_fired_mac_interrupts(pAd, 0, "%s(): StatusRegister 0x2443c = 0x%x, \n");
    if (status & INT_MAC_1)
        disable_fired_mac_interrupts(pAd, 1, "%s(): StatusRegister 0x24444 = 0x%x, \n");
    if (status & INT_MAC_2)
        disable_fired_mac_interrupts(pAd, 2, "%s(): StatusRegister 0x2444c = 0x%x, \n");
    if (status & INT_MAC_3)
        handle_pre_tbtt(pAd, pre_tbtt);
    if (status & INT_MAC_4)
        disable_fired_mac_interrupts(pAd, 4, "%s(): StatusRegister 0x2445c = 0x%x, \n");

    handle_ring_interrupts<kBeaconRings>(pAd, status);
    if (status & INT_TX_COHERENT)
        mask_coherent_error(pAd, INT_TX_COHERENT, ">>>TxCoherent<<<\n");
    if (status & INT_RX_COHERENT)
        mask_coherent_error(pAd, INT_RX_COHERENT, ">>>RxCoherent<<<\n");

    // Runs even if there is no source to mask, because it also writes earlier changes of int_disable_mask to the chip.
    mask_interrupt_sources(pAd, handle_ring_interrupts<kRings>(pAd, status));
    if (status & INT_MCU)
        handle_mcu_interrupt(pAd);
    if (status & INT_DRV_OWN) {
        mask_interrupt_sources(pAd, INT_DRV_OWN);
        handle_driver_ownership(pAd);
    }
}

void VSMPHandleInterrupt(VSMP_ADAPTER *pAd)
{
    IrqOff off;
    u32 status = reg_read(pAd, REG_INT_SOURCE);

    MAC_GROUP pre_tbtt{};
    const bool group_held = status & INT_MAC_3;
    if (group_held) {
        pre_tbtt = {reg_read(pAd, mac_status_reg(3)), reg_read(pAd, mac_enable_reg(3))};
        // Disables the fired interrupts of group 3, and enables all others, until the old value is written back.
        reg_write(pAd, mac_enable_reg(3), ~(pre_tbtt.fired & pre_tbtt.enabled));
        reg_write(pAd, mac_status_reg(3), pre_tbtt.fired);
    }
    reg_write(pAd, REG_INT_SOURCE, status); // acknowledges all sources, even if they are not handled below

    if (unblock_registers_and_filter_status(pAd, &status))
        handle_interrupt_sources(pAd, status, pre_tbtt);
    else if (group_held)
        reg_write(pAd, mac_enable_reg(3), pre_tbtt.enabled);
}

int vs5460_interrupt(int, void *net_dev)
{
    VSMPHandleInterrupt(VsmpOsGetNetDevPriv(static_cast<NetDevice *>(net_dev)));
    return 1;
}

// --- registers that are logged after a chip error -----------------------------------------------------------

// Registers that are logged if the firmware's error recovery is in step 1, 16 or 32. The addresses are texts because
// the log shows them exactly like this.
static constexpr const char *kStep1[] = {"0x8206c064", "0x8206c068", "0x8206c06C", "0x82060244",
                                         "0x82060248", "0x82060258", "0x8206025C"};
static constexpr const char *kStep16[] = {"0x8206c064", "0x8206c068", "0x8206c06C", "0x8206c070"};
static constexpr const char *kStep32[] = {
    "0x820F6020", "0x820F6024", "0x820F6028", "0x820F602C", "0x820F6030", "0x820F6034", "0x820F6038", "0x820F603C",
    "0x820F1024", "0x820F1124", "0x820F1224", "0x820F1324", "0x820F1020", "0x820F1120", "0x820F1220", "0x820F1320",
    "0x820F1040", "0x820F1044", "0x820F1048", "0x820F104C", "0x820F1140", "0x820F1144", "0x820F1148", "0x820F114C",
    "0x820681e4", "0x820681e8", "0x820682e8", "0x820682ec", "0x820f20fc"};

static std::span<const char *const> error_registers_of_step(u32 step)
{
    switch (step) {
    case 1:
        return kStep1;
    case 16:
        return kStep16;
    case 32:
        return kStep32;
    }
    return {};
}

void VSMPHandleInterruptSerDump(VSMP_ADAPTER *pAd)
{
    constexpr u32 MCU_COM_REG1 = 0x2204;
    const u32 step = reg_read(pAd, MCU_COM_REG1);
    LOG(LOG_ANY, LOG_OFF, "%s,::E  R\t, MCU_COM_REG1=0x%08X\n", __func__, step);
    for (const char *address : error_registers_of_step(step))
        LOG(LOG_ANY, LOG_OFF, "%s,::E  R\t, %s=0x%08X\n", __func__, address,
            chip_read(pAd, u32(os_str_tol(address, nullptr, 16))));
}
