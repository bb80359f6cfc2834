#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/time.h"

namespace {

// On early chip revisions, a write to REG_HIF_SYS_REV makes the driver the owner of the chip, and a write to
// REG_HIF_FUN_CAP makes the firmware its owner.
constexpr u32 REG_HIF_SYS_REV = 0x4000, REG_HIF_FUN_CAP = 0x4004;
constexpr u32 REG_OWNERSHIP = 0x41F0;
constexpr u32 OWNERSHIP_TO_FW = 1, OWNERSHIP_TO_DRIVER = 2, OWNERSHIP_IS_FW = 1;
constexpr u32 MCU_STATUS_DRIVER_OWN = 1; // bit in REG_MCU_INT_STATUS: the driver owns the chip

constexpr u32 OWN_POLLS = 300, OWN_POLL_US = 1000;
constexpr u32 OWN_ATTEMPTS = 4;

constexpr u32 INT_ENABLE_QL5290 = 0xFFF000E3;
constexpr u32 INT_ENABLE_QL = 0x3FFBFFEF;

// True: an early chip revision reports that the driver owns it. The driver polls for this, because the interrupt is
// masked while the chip starts.
bool is_driver_ownership_reported(VSMP_ADAPTER *pAd)
{
    constexpr u32 card_gone = 0xFFFFFFFF;
    const u32 status = is_early_revision(pAd) ? reg_read(pAd, REG_MCU_INT_STATUS) : 0;
    return status != card_gone && status & MCU_STATUS_DRIVER_OWN;
}

u32 wait_for_chip_ownership(VSMP_ADAPTER *pAd) // returns the number of polls
{
    u32 polls = 0;
    while (polls < OWN_POLLS && !pAd->bDrvOwn) {
        os_usec_delay(OWN_POLL_US);
        polls++;
        if (is_driver_ownership_reported(pAd))
            pAd->bDrvOwn = 1;
    }
    return polls;
}

Status take_ownership_of_early_revision(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_TRACE, "%s(): Wirte any value to HIF_SYS_REV to clear FW own", "DriverOwn");
    reg_update(pAd, REG_MCU_INT_STATUS, MCU_STATUS_DRIVER_OWN, 0);
    reg_write(pAd, REG_HIF_SYS_REV, 1);

    const u32 polls = wait_for_chip_ownership(pAd);
    if (!pAd->bDrvOwn) {
        LOG(LOG_HW, LOG_ERROR, "%s(): Fail to clear FW own (%d)", "DriverOwn", polls);
        return STATUS_FAIL;
    }
    LOG(LOG_HW, LOG_TRACE, "%s(): Successed to clear FW own", "DriverOwn");
    return STATUS_OK;
}

bool owned_by_firmware(VSMP_ADAPTER *pAd) { return reg_read(pAd, REG_OWNERSHIP) & OWNERSHIP_IS_FW; }

u32 map_dma_buffer(VSMP_ADAPTER *pAd, void *buffer, u32 size, u32 direction)
{
    const u32 pa = linux_pci_map_single(pAd->OS_Handle->pci_dev, buffer, size, MAP_BUFFER, direction);
    if (!dma_mapping_error(pa))
        return pa;
    log_dma_mapping_failure();
    return 0;
}

u32 map_tx_payload(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk, u32 direction)
{
    if (pTxBlk->SrcBufLen == 0)
        return 0;
    if (pTxBlk->bSrcBufMapped)
        return pTxBlk->SrcBufPa;

    const u32 pa = map_dma_buffer(pAd, pTxBlk->pSrcBufData, pTxBlk->SrcBufLen, direction);
    if (pa) {
        pTxBlk->SrcBufPa = pa;
        pTxBlk->bSrcBufMapped = 1;
    }
    return pa;
}

} // namespace

void reset_mcu_by_watchdog(VSMP_ADAPTER *pAd)
{
    constexpr u32 watchdog = 0x81080044, restart = 0x1209;
    reg_update(pAd, 0x1100, 0x3, 0);
    reg_update(pAd, 0x1104, 0x3, 0);
    reg_update(pAd, 0x1130, 1u << 30, 0);
    RemapWindow(pAd, RemapWindow::Window1, watchdog).write(watchdog, restart);
}

Status DriverOwn(VSMP_ADAPTER *pAd)
{
    if (is_early_revision(pAd))
        return take_ownership_of_early_revision(pAd);

    for (u32 attempt = 1;; attempt++) {
        if (pAd->bDrvOwn) {
            LOG(LOG_HW, LOG_ERROR, "%s()::Return since already in Driver Own...", __func__);
            return STATUS_OK;
        }

        LOG(LOG_HW, LOG_ERROR, "%s()::Try to Clear FW Own...", __func__);
        reg_write(pAd, REG_OWNERSHIP, OWNERSHIP_TO_DRIVER);
        const u32 polls = wait_for_chip_ownership(pAd);
        // The interrupt may be missing although the firmware has released the chip, so the register is read, too.
        if (!pAd->bDrvOwn && !owned_by_firmware(pAd))
            pAd->bDrvOwn = 1;
        if (pAd->bDrvOwn) {
            LOG(LOG_HW, LOG_ERROR, "%s()::Success to clear FW Own", __func__);
            return STATUS_OK;
        }

        LOG(LOG_HW, LOG_ERROR, "%s()::Fail to clear FW Own (%d)", __func__, polls);
        if (attempt == OWN_ATTEMPTS)
            return STATUS_FAIL;
        reset_mcu_by_watchdog(pAd);
        LOG(LOG_HW, LOG_ERROR, "%s()::N9 WDT reset down", "n9_wdt_reset");
    }
}

void FwOwn(VSMP_ADAPTER *pAd)
{
    if (is_early_revision(pAd)) {
        LOG(LOG_HW, LOG_ERROR, "%s(): Wirte any value to HIF_FUN_CAP to set FW own", __func__);
        reg_write(pAd, REG_HIF_FUN_CAP, 1);
        pAd->bDrvOwn = 0;
        return;
    }
    if (!pAd->bDrvOwn) {
        LOG(LOG_HW, LOG_ERROR, "%s()::Return since already in Fw Own...", __func__);
        return;
    }
    reg_write(pAd, REG_OWNERSHIP, OWNERSHIP_TO_FW);
    pAd->bDrvOwn = 0;
    LOG(LOG_HW, LOG_ERROR, "%s()::Set Fw Own", __func__);
}

void vsmp_irq_init(VSMP_ADAPTER *pAd)
{
    IrqOff guard;
    if (pAd->chipCap.hif_type != HIF_QL)
        pAd->int_enable_reg = 0;
    else
        pAd->int_enable_reg = is_ql5290(pAd) ? INT_ENABLE_QL5290 : INT_ENABLE_QL;
    pAd->int_disable_mask = 0;
    pAd->int_pending = 0;
}

void VS54XXDMADisable(VSMP_ADAPTER *pAd) { AsicSetWPDMA(pAd, PDMA_TX_RX, 0); }

void VS54XXDMAEnable(VSMP_ADAPTER *pAd)
{
    AsicWaitPDMAIdle(pAd, 200, 1000);
    os_usec_delay(50);
    AsicSetWPDMA(pAd, PDMA_TX_RX, 1);
    LOG(LOG_HIF, LOG_TRACE, "<== %s(): WPDMABurstSIZE = %d", __func__, pAd->chipCap.WPDMABurstSIZE);
}

void VSMPInitHifAdapterBlock(VSMP_ADAPTER *pAd) { pAd->FwDwloRing.RingSize = CTRL_RING_SIZE; }

void VSMPFreeHifAdapterBlock(VSMP_ADAPTER *) {}

void log_dma_mapping_failure() { LOG(LOG_HIF, LOG_OFF, "%s: dma mapping error", "VsmpDrvPciMapSingle"); }

u32 VsmpDrvPciMapSingle(VSMP_ADAPTER *pAd, void *buffer, u32 size, u32 kind, u32 direction)
{
    if (kind == MAP_TX_BLK)
        return map_tx_payload(pAd, static_cast<TX_BLK *>(buffer), direction);

    return map_dma_buffer(pAd, buffer, size, direction);
}

void AsicCheckCommanOk(VSMP_ADAPTER *pAd, u8)
{
    if (pAd->chipCap.hif_type == HIF_QL)
        LOG(LOG_HIF, LOG_OFF, "%s(%d): Not support for HIF_QL yet!", __func__, 2622);
}

bool VS54xxPciAsicRadioOff(VSMP_ADAPTER *pAd, u8)
{
    if (pAd->chipCap.hif_type == HIF_QL)
        LOG(LOG_HIF, LOG_OFF, "%s(): Not support for HIF_QL yet!", __func__);
    return true;
}
