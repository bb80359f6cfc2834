#include "ql_wifi/embedded/common/start_stop/wf_init.h"

#include "ql_wifi/embedded/common/eeprom/eeprom.h"
#include "ql_wifi/embedded/common/power/power_limits.h"
#include "ql_wifi/embedded/common/rings/ring_memory.h"
#include "ql_wifi/embedded/common/start_stop/bringup.h"
#include "ql_wifi/embedded/common/tasks/irq.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/radio/cal_cache.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mcu/cmd_calibration.h"
#include "ql_wifi/mcu/cmd_eeprom.h"
#include "ql_wifi/mcu/cmd_rf_test.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/mcu/fw_download.h"
#include "ql_wifi/mcu/fw_hif.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/module.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/ate.h"

// --- host interface --------------------------------------------------------------------------------------------
static constexpr u32 DMA_GLO_CFG_BIT_24 = 0x01000000, DMA_GLO_CFG_START = 0x10001870;

static Status WfTopInit(VSMP_ADAPTER *pAd) { return QlAsicTOPInit(pAd) ? STATUS_OK : STATUS_FAIL; }

static Status WfHifSysInit(VSMP_ADAPTER *pAd)
{
    VS54XXDMADisable(pAd);
    LOG(LOG_HW, LOG_TRACE, "%s():Disable WPDMA", __func__);
    LOG(LOG_HW, LOG_ERROR, "Use dev_alloc_skb");
    const Status status = VSMPInitTxRxRingMemory(pAd);
    if (status != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "VSMPAllocTxRxMemory failed, Status[=0x%08x]", status);
    return status;
}

static void WfHifHwInit(VSMP_ADAPTER *pAd)
{
    if (pAd->HifType != HIF_QL || pAd->bRegAccessBlocked)
        return;
    reg_update(pAd, REG_DMA_GLO_CFG, DMA_GLO_CFG_BIT_24, DMA_GLO_CFG_BIT_24);
    ql_asic_init_txrx_ring(pAd);
    reg_write(pAd, REG_DMA_GLO_CFG, DMA_GLO_CFG_START);
}

Status WfHifInit(VSMP_ADAPTER *pAd)
{
    const Status status = WfHifSysInit(pAd);
    if (status != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "<--%s(), Err! status=%d", __func__, status);
    else
        WfHifHwInit(pAd);
    return status;
}

void WfHifSysExit(VSMP_ADAPTER *pAd)
{
    VSMPResetTxRxRingMemory(pAd);
    FwOwn(pAd);
}

// --- firmware --------------------------------------------------------------------------------------------------
static constexpr u32 REG_ICAP = 0x220C, ICAP_CAPTURE_BIT = 0x10;
static constexpr int DOWNLOAD_ATTEMPTS = 3;

static Status WfMcuSysInit(VSMP_ADAPTER *pAd)
{
    const CHIP_OPS &ops = pAd->chipOps;
    Status status = VsmpNetTaskInit(pAd);
    if (status == STATUS_OK && ops.MCUCtrlInit)
        status = ops.MCUCtrlInit(pAd);
    if (status != STATUS_OK) {
        LOG(LOG_HW, LOG_ERROR, "<--%s(), Err! status=%d", "WfMcuInit", status);
        return status;
    }
    if (pAd->HifType == HIF_QL && ops.FwInit)
        ops.FwInit(pAd);
    return STATUS_OK;
}

void WfMcuSysExit(VSMP_ADAPTER *pAd)
{
    MCUSysExit(pAd);
    VsmpNetTaskExit(pAd);
}

static Status load_patch_and_firmware(VSMP_ADAPTER *pAd)
{
    Status status = NICLoadRomPatch(pAd);
    if (status != STATUS_OK) {
        LOG(LOG_HW, LOG_ERROR, "%s: NICLoadRomPatch failed, Status[=0x%08x]", "WfMcuInit", status);
        return status;
    }

    const u8 icap = pAd->CommonCfg.IcapMode;
    LOG(LOG_HW, LOG_ERROR, "%s: Before NICLoadFirmware, check IcapMode=%d", "WfMcuInit", icap);
    reg_update(pAd, REG_ICAP, ICAP_CAPTURE_BIT, icap == ICAP_CAPTURE ? ICAP_CAPTURE_BIT : 0);
    status = NICLoadFirmware(pAd);
    if (status != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "%s: NICLoadFirmware failed, Status[=0x%08x]", "WfMcuInit", status);
    return status;
}

// Loads the ROM patch and the firmware, and starts the firmware. After an unclean stop, the old firmware may still be
// running at the first attempt. The reset before the next attempt ends it.
static Status start_firmware(VSMP_ADAPTER *pAd)
{
    const CHIP_OPS &ops = pAd->chipOps;
    if (ops.FwPrepare)
        ops.FwPrepare(pAd);

    Status status = load_patch_and_firmware(pAd);
    for (int attempt = 1; status != STATUS_OK && attempt < DOWNLOAD_ATTEMPTS; attempt++) {
        if (ops.ResetMcuViaWdt)
            ops.ResetMcuViaWdt(pAd); // the next download shows whether the reset has helped
        status = load_patch_and_firmware(pAd);
    }
    if (status != STATUS_OK) {
        LOG(LOG_HW, LOG_ERROR, "<--%s(), Err! status=%d", "WfMcuInit", status);
        return status;
    }

    LOG(LOG_HW, LOG_ERROR, "%s: NICLoadFirmware OK, Check IcapMode=%d", "WfMcuInit", pAd->CommonCfg.IcapMode);
    if (pAd->CommonCfg.IcapMode == ICAP_RF_TEST)
        return QlCmdRfTestSwitchMode(pAd, 2, 0, 8);
    return STATUS_OK;
}

Status load_patch(VSMP_ADAPTER *pAd)
{
    if (!pAd->chipOps.LoadRomPatch)
        return STATUS_OK;
    const u32 start = VSMP_GetCurrentSystemTime(nullptr);
    const Status status = NICLoadRomPatch(pAd);
    const u32 ticks = VSMP_GetCurrentSystemTime(nullptr) - start;
    LOG(LOG_HW, LOG_ERROR, "load rom patch spent %ldms", ticks * 1000 / OS_HZ);
    return status;
}

static Status apply_calibration_cache(VSMP_ADAPTER *pAd)
{
    if (rlmCalCacheDone(pAd->rlmCalCache))
        rlmCalCacheApply(pAd, pAd->rlmCalCache);
    return STATUS_OK;
}

// --- EEPROM ----------------------------------------------------------------------------------------------------
static constexpr u16 NIC_CONFIG_AUTO_TX_AGC = 0x2;

static void ShowPhyModeByRf(VSMP_ADAPTER *pAd)
{
    for (u8 rf : {RF_CAP_2G, RF_CAP_5G})
        if (HcIsRfRun(pAd, rf))
            LOG(LOG_HW, LOG_ERROR, "Band Rf: %d, Phy Mode: %d", rf, HcGetPhyModeByRf(pAd, rf));
}

static Status WfEPROMSysInit(VSMP_ADAPTER *pAd)
{
    VsmpChipOpsEepromHook(pAd, pAd->infType, 0);
    Status status = NICReadEEPROMParameters(pAd, module_param_mac);
    HcRadioInit(pAd, pAd->RfIcType, pAd->CommonCfg.dbdc_mode);
    const bool has_refused =
        !ate_running(pAd) && !is_success_or_unsupported(QlCmdEfusBufferModeSet(pAd, u8(pAd->efuse_buffer_mode)));
    if (status == STATUS_OK && has_refused)
        status = STATUS_FAIL;
    LOG(LOG_HW, LOG_ERROR, "%s():PhyCtrl=>RfIcType/rf_band_cap = 0x%x/0x%x", __func__, pAd->RfIcType,
        HcGetRadioRfIC(pAd));
    ShowPhyModeByRf(pAd);
    return status; // after an error, the card stays down: without calibration data, it would send at an undefined power
}

static void VSMPCfgTssiGainFromEEPROM(VSMP_ADAPTER *pAd)
{
    constexpr u16 gain_and_attenuation = 0x76;
    u16 word = 0;
    vs54xx_eeprom_read16(pAd, gain_and_attenuation, &word);
    const u8 gain = u8(word);
    pAd->TssiGain = gain != 0 && gain != 0xFF ? gain & 0xF : 3;
    LOG(LOG_BF, LOG_TRACE, "%s: EEPROM_TSSI_GAIN_AND_ATTENUATION = 0x%X, pAd->TssiGain=0x%x\n", __func__, gain,
        pAd->TssiGain);
}

void NICInitAsicFromEEPROM(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_OFF, "%s(%d): Not support for HIF_QL yet!", "AntCfgInit", __LINE__);
    InitRFRegisters(pAd);
    const u8 auto_agc = pAd->NicConfig & NIC_CONFIG_AUTO_TX_AGC ? TRUE : FALSE;
    pAd->CommonCfg.AutoTxAgc2G = pAd->CommonCfg.AutoTxAgc5G = auto_agc;
    VSMPCfgTssiGainFromEEPROM(pAd);
    AsicBbpInitFromEEPROM(pAd);
    LOG(LOG_HW, LOG_ERROR, "TxPath = %d, RxPath = %d, RFIC=%d", pAd->Antenna >> 4 & 0xF, pAd->Antenna & 0xF,
        pAd->RfIcType);
}

static Status WfEPROMInit(VSMP_ADAPTER *pAd)
{
    const Status status = WfEPROMSysInit(pAd);
    NICInitAsicFromEEPROM(pAd);
    return status;
}

// Loads the power limits. A missing file is no error. If there is no memory for the limits, the card stays down,
// because it would send above the legal limits.
static Status load_power_limits(VSMP_ADAPTER *pAd)
{
    return VSMPSetSingleSKUParameters(pAd) && VSMPSetBfBackOffParameters(pAd) ? STATUS_OK : STATUS_NO_RESOURCE;
}

// --- MAC and PHY -----------------------------------------------------------------------------------------------
static Status WfMacInit(VSMP_ADAPTER *pAd) { return pAd->HifType == HIF_QL ? ql_nic_asic_init(pAd) : STATUS_OK; }
static Status WfPhyInit(VSMP_ADAPTER *pAd) { return NICInitBBP(pAd); }

void NICInitializeAsic(VSMP_ADAPTER *)
{
    LOG(LOG_HW, LOG_OFF, "%s(%d): Not support for HIF_QL yet!", __func__, __LINE__);
}

Status NICInitializeAdapter(VSMP_ADAPTER *pAd)
{
    if (WfMacInit(pAd) != STATUS_OK)
        return STATUS_FAIL;
    LOG(LOG_HW, LOG_TRACE, "MAC Init Done!");
    if (WfPhyInit(pAd) != STATUS_OK)
        return STATUS_FAIL;
    NICInitializeAsic(pAd);
    return STATUS_OK;
}

// --- all stages ------------------------------------------------------------------------------------------------
static constexpr OPEN_STEP kStages[] = {
    {.run = WfTopInit, .done = "Top Init Done!"},
    {.mark = OPEN_RINGS, .run = WfHifInit, .done = "Hif Init Done!"},
    {.mark = OPEN_FW_CHANNEL, .run = WfMcuSysInit},
    {.mark = OPEN_FIRMWARE, .run = start_firmware, .done = "MCU Init Done!"},
    {.run = apply_calibration_cache},
    {.mark = OPEN_EEPROM, .run = WfEPROMInit, .done = "EEPROM Init Done!"},
    {.mark = OPEN_POWER_LIMITS, .run = load_power_limits},
    {.run = WfMacInit, .done = "MAC Init Done!"},
    {.run = WfPhyInit, .done = "PHY Init Done!"},
};

Status WfInit(VSMP_ADAPTER *pAd)
{
    const Status status = run_open_steps(pAd, kStages);
    if (status != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "%s(): initial faild!! ret=%d", __func__, status);
    return status;
}
