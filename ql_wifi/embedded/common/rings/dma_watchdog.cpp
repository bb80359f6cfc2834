#include "ql_wifi/embedded/common/rings/dma_watchdog.h"

#include "ql_wifi/embedded/common/rings/ring_memory.h"
#include "ql_wifi/embedded/common/rings/ring_monitor.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/time.h"

#include <utility>

namespace {

enum : u32 { // bits of REG_DMA_GLO_CFG
    GLO_TX_DMA_BUSY = 1 << 1,
    GLO_RX_DMA_BUSY = 1 << 3,
    GLO_RESET_24 = 1 << 24,
    GLO_RESET_25 = 1 << 25,
};

constexpr u32 REG_DMA_PROBE = 0x4244; // the driver writes a selector here, and then reads the selected state
constexpr u32 PROBE_TX = 0x98000000, PROBE_RX_PSE_IDLE = 1 << 9;

// Register that resets the chip's host interface. Two of its bits report whether the transmit part is idle.
constexpr u32 CLIENT_RESET = 0xE070;
enum : u32 {
    CLIENT_RESET_2 = 1 << 0,
    CLIENT_RESET_1 = 1 << 16,
    CLIENT_RESET_17 = 1 << 17,
    CLIENT_TX_IDLE = 1 << 20,
    CLIENT_TX_FIFO_EMPTY = 1 << 21,
};

constexpr u32 PSE_RX_STATUS_BASE = 0x80080000, PSE_RX_STATUS = 0x800C006C;
enum : u32 { PSE_STUCK = 3 << 16, PSE_TRIGGER_1 = 1u << 31, PSE_TRIGGER_2 = 1 << 30 };

constexpr u32 REG_PSE_RESET = 0x816C;
enum : u32 { PSE_RESET = 1 << 0, PSE_RESET_DONE = 1 << 1 };

constexpr u32 POLLS = 501;
constexpr u8 STALLS = 10; // the PSE is reset after this number of consecutive checks that found it stuck
constexpr u32 SUB_CATEGORY = 0x1;

// Waits until the DMA engine was idle in 5,001 register reads, or until 20,000 reads have passed. False: the card is
// gone.
bool wait_for_dma_idle_or_timeout(VSMP_ADAPTER *pAd, u32 busy, const char *text)
{
    constexpr u32 readings = 20000, idle_readings = 5001;
    u32 cfg = 0, idle = 0;
    for (u32 i = 0; i < readings; i++) {
        if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
            return false;
        cfg = reg_read(pAd, REG_DMA_GLO_CFG);
        if (cfg & busy)
            continue;
        os_usec_delay(50);
        if (++idle == idle_readings)
            return true;
    }
    LOG(LOG_HW, LOG_OFF, text, "QLPciPollTxRxEmpty", cfg);
    return true;
}

void wait_for_host_interface_idle(VSMP_ADAPTER *pAd, const RemapWindow &window, u32 bit, const char *text)
{
    u32 value = 0;
    for (u32 i = 0; i < POLLS; i++) {
        value = window.read(CLIENT_RESET);
        if (value & bit)
            return;
        os_msec_delay(1);
    }
    LOG_SUB(LOG_HIF, SUB_CATEGORY, LOG_ERROR, text, "PDMAResetAndRecovery", value);
    pAd->PDMARFailCount++;
}

void reset_host_interface(VSMP_ADAPTER *pAd)
{
    const RemapWindow window(pAd, RemapWindow::Window2, 0);
    const auto change = [&window](u32 clear, u32 set) {
        window.write(CLIENT_RESET, (window.read(CLIENT_RESET) & ~clear) | set);
    };
    change(0, CLIENT_RESET_1);
    wait_for_host_interface_idle(pAd, window, CLIENT_TX_IDLE, "%s: Tx state is not idle(CLIET RST = %x)\n");
    change(0, CLIENT_RESET_2);
    reg_update(pAd, REG_DMA_GLO_CFG, GLO_RESET_24, GLO_RESET_24);
    wait_for_host_interface_idle(pAd, window, CLIENT_TX_FIFO_EMPTY, "%s: Tx FIFO is not empty(CLIET RST = %x)\n");
    change(CLIENT_RESET_1 | CLIENT_RESET_17, 0);
}

void clean_all_rings(VSMP_ADAPTER *pAd)
{
    for (const u8 ring : {QID_BE, QID_BK, QID_VI, QID_VO, QID_MGMT, QID_CTRL, QID_BCN, QID_BMC, QID_RX})
        VSMPRingCleanUp(pAd, ring);
}

// True: the rings may be reset. False: the card is not initialised, an error recovery is replacing the rings, or a
// failed recovery has left no rings.
bool are_rings_ready(const VSMP_ADAPTER *pAd)
{
    return flags_any(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED) && !IsStopingPdma(&pAd->SerCurStat);
}

} // namespace

void QLPciPollTxRxEmpty(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_OFF, "%s\n", __func__);
    os_msec_delay(100);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_POLL_IDLE);
    if (wait_for_dma_idle_or_timeout(pAd, GLO_TX_DMA_BUSY, "%s: TX DMA Busy!! WPDMA_GLO_CFG_STRUC = %d\n") &&
        wait_for_dma_idle_or_timeout(pAd, GLO_RX_DMA_BUSY, "%s: RX DMA Busy!! WPDMA_GLO_CFG_STRUC = %d\n"))
        flags_clear(&pAd->Flags, fVSMP_ADAPTER_POLL_IDLE);
}

void PDMAWatchDog(VSMP_ADAPTER *pAd)
{
    if (MonitorTxRing(pAd)) {
        LOG_SUB(LOG_HIF, SUB_CATEGORY, LOG_OFF, "TXDMA Reset\n");
        pAd->TxRCntr++;
    } else if (MonitorRxRing(pAd)) {
        LOG_SUB(LOG_HIF, SUB_CATEGORY, LOG_OFF, "RXDMA Reset\n");
        pAd->RxRCounter++;
    } else {
        return;
    }
    PDMAResetAndRecovery(pAd);
}

void PDMAResetAndRecovery(VSMP_ADAPTER *pAd)
{
    if (!are_rings_ready(pAd))
        return;
    flags_set(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    // A tasklet that ends during the reset writes int_enable_reg to REG_INT_MASK. So int_enable_reg is 0 until the
    // reset is over.
    const u32 enabled = std::exchange(pAd->int_enable_reg, 0);
    reg_write(pAd, REG_INT_MASK, 0);
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);

    VS54XXDMADisable(pAd);
    os_msec_delay(1);
    pAd->bPdmaReset = 1;
    // After a reset, received frames are dropped until RxDropCount reaches PDMA_RESET_DROPS. Here, the count begins so
    // high that only one frame is lost. Firmware events (ring 1) are read as usual.
    pAd->RxDropCount = PDMA_RESET_DROPS - 1;
    reg_update(pAd, REG_DMA_GLO_CFG, GLO_RESET_25, GLO_RESET_25);
    reset_host_interface(pAd);
    AsicDisableSync(pAd, 0);

    if (pAd->OpMode == OPMODE_AP) {
        BhOff guard;
        pAd->ApCfg.MBSSID[0].wdev.bcn_buf.bcn_state = BCN_TX_IDLE;
    }
    clean_all_rings(pAd);

    VS54XXDMAEnable(pAd);
    pAd->int_enable_reg = enabled;
    reg_write(pAd, REG_INT_MASK, enabled);
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
}

void PSEWatchDog(VSMP_ADAPTER *pAd)
{
    if (!PciMonitorRxPse(pAd))
        return;
    LOG(LOG_HW, LOG_OFF, "PSE Reset:MonitorRxPse\n");
    pAd->RCounter++;
    PSEResetAndRecovery(pAd);
}

bool PciMonitorRxPse(VSMP_ADAPTER *pAd)
{
    if (pAd->RxPseCheckTimes >= STALLS) {
        pAd->RxPseCheckTimes = 0;
        return true;
    }
    reg_write(pAd, REG_DMA_PROBE, PROBE_TX);
    if (reg_read(pAd, REG_DMA_PROBE) & PROBE_RX_PSE_IDLE) {
        pAd->RxPseCheckTimes = 0;
        return false;
    }

    const RemapWindow window(pAd, RemapWindow::Window2, PSE_RX_STATUS_BASE);
    window.write(PSE_RX_STATUS, 3);
    const u32 status = window.read(PSE_RX_STATUS);
    const bool stuck = status & PSE_STUCK;
    const bool type1 = stuck && status & PSE_TRIGGER_1, type2 = stuck && status & PSE_TRIGGER_2;
    pAd->PSETriggerType1Count += type1;
    pAd->PSETriggerType2Count += type2;
    pAd->RxPseCheckTimes = type1 || type2 ? pAd->RxPseCheckTimes + 1 : 0;
    return false;
}

void PSEResetAndRecovery(VSMP_ADAPTER *pAd)
{
    if (!are_rings_ready(pAd))
        return;
    {
        BhOff guard;
        reg_update(pAd, REG_PSE_RESET, PSE_RESET, PSE_RESET);
        u32 value = 0;
        for (u32 i = 0; i < POLLS && !(value & PSE_RESET_DONE); i++) {
            value = reg_read(pAd, REG_PSE_RESET);
            if (!(value & PSE_RESET_DONE))
                os_msec_delay(1);
        }
        if (value & PSE_RESET_DONE) {
            reg_write(pAd, REG_PSE_RESET, value & ~PSE_RESET_DONE);
        } else {
            LOG_SUB(LOG_HIF, SUB_CATEGORY, LOG_ERROR, "%s: PSE Reset Fail(%x)\n", __func__, value);
            pAd->PSERFailCount++;
        }
    }
    PDMAResetAndRecovery(pAd);
}

void QlStopDmaRx(VSMP_ADAPTER *, u8)
{
    LOG(LOG_HW, LOG_OFF, "====> %s\n", __func__);
    LOG(LOG_HW, LOG_ERROR, "%s(%d): Not support for HIF_QL yet!\n", __func__, 882);
}

void QlStopDmaTx(VSMP_ADAPTER *, u8)
{
    LOG(LOG_HW, LOG_OFF, "====> %s\n", __func__);
    LOG(LOG_HW, LOG_ERROR, "%s(): Not support for HIF_QL yet!\n", __func__);
}
