#include "ql_wifi/embedded/common/start_stop/vsmp_init.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/interfaces/dev_names.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/rings/ring_memory.h"
#include "ql_wifi/embedded/common/start_stop/wf_init.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/cal_cache.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mac/tmr.h"
#include "ql_wifi/mcu/fw_hif.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"

static constexpr const char *AP_DRIVER_VERSION = "4.4.1.2";

// --- adapter record --------------------------------------------------------------------------------------------
Status AdapterBlockAllocateMemory(OS_HANDLE *, void **block, u32 length)
{
    *block = VsmpOsVmalloc(length);
    if (!*block)
        return STATUS_FAIL;
    os_zero_mem(*block, length);
    return STATUS_OK;
}

static void free_adapter_with_resources(VSMP_ADAPTER *pAd)
{
    rlmCalCacheDeinit(&pAd->rlmCalCache);
    if (pAd->ApCfg.RepeaterEnable)
        // Frees the repeater clients. The command to the firmware always fails, because the firmware has stopped.
        ignore_failure(AsicSetReptFuncEnable(pAd, FALSE));
    os_zero_mem(pAd->QueueBusy, sizeof pAd->QueueBusy);
    VsmpOsStatsFree(&pAd->stats, &pAd->iw_stats);
    if (pAd->HifType == HIF_QL && pAd->OpMode == OPMODE_AP)
        bcn_buf_deinit(pAd, &pAd->ApCfg.MBSSID[0].wdev.bcn_buf);
    VSMPFreeHifAdapterBlock(pAd);
    TmrCtrlExit(pAd);
    multi_inf_adapt_retire(pAd);
    VsmpOsVfree(pAd);
}

Status VSMPAllocAdapterBlock(OS_HANDLE *handle, VSMP_ADAPTER **adapter)
{
    LOG(LOG_OS, LOG_TRACE, "--> VSMPAllocAdapterBlock");
    *adapter = nullptr;

    void *block;
    if (AdapterBlockAllocateMemory(handle, &block, sizeof(VSMP_ADAPTER)) != STATUS_OK) {
        LOG(LOG_OS, LOG_ERROR, "Failed to allocate memory - ADAPTER");
        return STATUS_FAIL;
    }
    auto *pAd = static_cast<VSMP_ADAPTER *>(block);
    pAd->OS_Handle = handle;
    handle->pAd = pAd;
    LOG(LOG_OS, LOG_ERROR, "\n=== pAd = %p, size = %zu ===\n\n", pAd, sizeof(VSMP_ADAPTER));

    if (VsmpOsStatsAlloc(&pAd->stats, &pAd->iw_stats) != STATUS_OK) {
        VsmpOsVfree(pAd);
        return STATUS_FAIL;
    }
    VSMPInitHifAdapterBlock(pAd);
    rlmCalCacheInit(pAd, &pAd->rlmCalCache);
    for (ListLink &head : pAd->IpAssembleHead)
        list_init(&head);
    WifiSysInfoInit(pAd);
    wpf_config_init(pAd);

    const Status status = multi_inf_adapt_reg(pAd);
    LOG(LOG_OS, LOG_TRACE, "<-- VSMPAllocAdapterBlock, Status=%x", status);
    if (status == STATUS_OK) {
        *adapter = pAd;
        return STATUS_OK;
    }
    handle->pAd = nullptr;
    wpf_config_exit(pAd);
    free_adapter_with_resources(pAd);
    return status;
}

void VSMPFreeAdapter(VSMP_ADAPTER *pAd)
{
    OS_HANDLE *handle = pAd->OS_Handle;
    free_adapter_with_resources(pAd);
    os_free_mem(handle);
}

// --- identity of the chip --------------------------------------------------------------------------------------------
static constexpr u32 REG_HIF_SYS_REV = 0x4000;

Status ql_pci_chip_cfg(VSMP_ADAPTER *pAd, u16 device_id)
{
    if (device_id == 0)
        return STATUS_FAIL;
    if (device_id == CHIP_ID_QL5290 && DriverOwn(pAd) != STATUS_OK)
        return STATUS_FAIL;

    pAd->MACVersion = reg_read(pAd, REG_HW_VERSION);
    pAd->FwVersion = reg_read(pAd, REG_FW_VERSION);
    pAd->ChipID = reg_read(pAd, REG_CHIP_ID);
    if (pAd->MACVersion == 0 || pAd->FwVersion == 0 || pAd->ChipID == 0)
        return STATUS_FAIL;

    pAd->HifType = HIF_QL;
    pAd->infType = INF_TYPE_PCIE;
    LOG(LOG_OS, LOG_ERROR, "%s(): HWVer=0x%x, FWVer=0x%x, pAd->ChipID=0x%x", __func__, pAd->MACVersion, pAd->FwVersion,
        pAd->ChipID);
    if ((pAd->ChipID & 0xFFFF) != CHIP_ID_QL5290)
        return STATUS_OK;

    const u32 revision = reg_read(pAd, REG_HIF_SYS_REV);
    LOG(LOG_OS, LOG_ERROR, "%s(): HIF_SYS_REV=0x%x", __func__, revision);
    return revision == 0 ? STATUS_FAIL : STATUS_OK;
}

void VSMPInitPCIeDevice(PCIE_INIT_REQ *req, VSMP_ADAPTER *pAd)
{
    const u16 device_id = kern::pci_read_config16(req->pci_dev, req->device_id_offset);
    pAd->OS_Handle->device_id = device_id;
    LOG(LOG_OS, LOG_ERROR, "%s():device_id=0x%x", __func__, device_id);
    pAd->OpStatusFlags &= ~OP_STATUS_PCIE_INIT;

    req->result = 0;
    if (ql_pci_chip_cfg(pAd, device_id) != STATUS_OK) {
        LOG(LOG_OS, LOG_ERROR, "%s():pci configuration space can't be read", __func__);
        return;
    }
    req->result = pAd->infType == 0 || VsmpRaDevCtrlInit(pAd, pAd->infType) == STATUS_OK;
}

// --- preparing a recognised chip for its first open ------------------------------------------------------------
Status VsmpRaDevCtrlInit(VSMP_ADAPTER *pAd, u32 inf_type)
{
    pAd->infType = inf_type;
    pAd->OpMode = OPMODE_AP;
    LOG(LOG_OS, LOG_TRACE, "AP Driver version-%s", AP_DRIVER_VERSION);
    LOG(LOG_OS, LOG_TRACE, "pAd->infType=%d", pAd->infType);
    semaphore_init(pAd->AutoRateLock, 1);
    semaphore_init(pAd->SwitchLock, 1);

    os_zero_mem(&pAd->chipOps, sizeof pAd->chipOps);
    os_zero_mem(&pAd->chipCap, sizeof pAd->chipCap);
    // If the card was removed while its chip ID was read, chipOps is empty, and the card can't be brought up.
    if (VsmpChipOpsHook(pAd) != STATUS_OK || !is_ql5290(pAd)) {
        LOG(LOG_OS, LOG_ERROR, "chipOps hook error");
        return STATUS_FAIL;
    }
    ChipOpsMCUHook(pAd, pAd->chipCap.mcu_kind_flags);
    get_dev_config_idx(pAd);
    AsicGetMacInfo(pAd, &pAd->ChipID, &pAd->HwRevision, &pAd->FwVersion);
    if (HcCfgInit(pAd) != STATUS_OK)
        return STATUS_FAIL;
    if (VSMPAllocTxRxRingMemory(pAd) != STATUS_OK) {
        LOG(LOG_OS, LOG_ERROR, "Failed to allocate memory - TxRxRing");
        return STATUS_FAIL;
    }
    if (pAd->chipCap.asic_feature_flags & ASIC_CAP_MCS_LUT)
        LOG(LOG_OS, LOG_WARN, "%s(): MCS_LUT not used becasue MacTb size(%d) > 128!", __func__, MAX_LEN_OF_MAC_TABLE);
    return pAd->HifType == HIF_QL ? STATUS_OK : load_patch(pAd);
}

void VsmpRaDevCtrlExit(VSMP_ADAPTER *pAd)
{
    VSMPFreeTxRxRingMemory(pAd);
    HcCfgExit(pAd);
    wpf_config_exit(pAd);
    VSMPFreeAdapter(pAd);
}
