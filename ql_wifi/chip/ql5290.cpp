#include "ql_wifi/chip/ql5290.h"

#include "ql_wifi/chip/ql5290_bf_cap.h"
#include "ql_wifi/chip/ql5290_bss.h"
#include "ql_wifi/chip/ql5290_channel.h"
#include "ql_wifi/chip/ql5290_ops.h"
#include "ql_wifi/chip/ql5290_scs.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_dmac.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_fw.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_wtbl.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

namespace {

// Capabilities that every QL5290 has. ql5290_init() adds those that depend on the number of streams, the silicon
// revision and the card.
constexpr CHIP_CAP kCapabilities{
    .txd_size = 32,
    .rxd_size = 28,
    .asic_feature_flags = 0xEF8,
    .phy_feature_flags = 0xF733,
    .hif_type = HIF_QL,
    .mcu_kind_flags = 0xC,
    .rf_reg_access_type = 3,
    .rf_reg_count = 127,
    .wtbl_entry_num = MAX_LEN_OF_MAC_TABLE,
    .txbf_support = 1,
    .snr_formula = 3,
    .max_path_num = 4,
    .vht_tx_mcs_max = 2,
    .vht_rx_mcs_max = 2,
    .efuse_map_start = 0x3C0,
    .efuse_map_end = 0x3FB,
    .efuse_map_blocks = 60,
    .efuse_min_blocks = 59,
    .eeprom_size = EEPROM_SIZE,
    .WPDMABurstSIZE = 3,
    .pmf_enc_mode = 2,
    .mcu_type = 1,
    .fwdl_hook_type = 1,
    .need_load_fw = 1,
    .need_load_rom_patch = 1,
    .rom_patch_addr = 0x80000,
    .fw_dl_type = FW_DL_BY_DOWNLOAD_RING,
    .cmd_header_len = 64,
    .fw_bin_file_name = "/etc/Wireless/WIFI_RAM_CODE_QL5290.bin",
    .omac_hw_num = 4,
    .omac_range_end = 5,
    .omac_ext_bss_start = 0x10,
    .omac_rept_start = 0x20,
    .max_rept_num = 32,
    .bcn_offload = 1,
    .ht_ba_win_size_max = 64,
    .ht_ampdu_factor = 3,
    .vht_max_mpdu_len = 1,
    .vht_ampdu_exp = 7,
    .g_band_vht = 1,
    .fw_rate_adapt = 1,
    .rate_alg = 4,
    .wmm_set_num = WMM_SET_NUM,
    .ext_cmd_port_queue = 0xF800,
    .hw_amsdu = 1,
    .auto_ba = 1,
    .ps_handling = 2,
    .tx_first_buf_max = 72,
};

// Some hooks are missing here because other files set them later: those for EEPROM access, for the firmware download,
// and most hooks for firmware commands. All other missing hooks stay null.
constexpr CHIP_OPS kChipOps{
    .AsicRfInit = ql5290_rf_init,
    .AsicBbpInit = QL5290BBPInit,
    .AsicMacInit = ql5290_init_mac_cr,
    .EnableGreenAP = enable_greenap,
    .DisableGreenAP = disable_greenap,
    .ChipBBPAdjust = ql5290_bbp_adjust,
    .ChipSwitchChannel = ql5290_switch_channel,
    .AntennaDefaultReset = ql5290_antenna_default_reset,
    .CheckIsCalFreeIC = ql5290_check_is_cal_free_ic,
    .CalFreeDataGet = ql5290_cal_free_data_get,
    .CheckCalFreeMerge = ql5290_check_cal_free_merge,
    .FillEfuseBufferMode = ql5290_fill_efuse_buffer,
    .SendCmdMsg = QlCmdSendMsg,
    .FwPrepare = ql5290_fw_prepare,
    .GetRfIcByBand = ql5290_get_rf_ic_by_band,
    .TxBFInit = ql_WrapTxBFInit,
    .ClientSupportsETxBF = ql_WrapClientSupportsETxBF,
    .ClientSupportsVhtETxBF = ql_WrapClientSupportsVhtETxBF,
    .SetETxBFCap = ql5290_setETxBFCap,
    .SetVHTETxBFCap = ql5290_setVHTETxBFCap,
    .BfStaRecUpdate = ql_AsicBfStaRecUpdate,
    .BfStaRecRelease = ql_AsicBfStaRecRelease,
    .BfPfmuMemAlloc = CmdPfmuMemAlloc,
    .BfPfmuMemRelease = CmdPfmuMemRelease,
    .TxBfHwEnStatusUpdate = CmdTxBfHwEnableStatusUpdate,
    .TxBfTxApplyCtrl = CmdTxBfTxApplyCtrl,
    .TxBfApClientCluster = CmdTxBfApClientCluster,
    .TxBfReptClonedStaToNormalSta = CmdTxBfReptClonedStaToNormalSta,
    .SmartCarrierSense = ql5290_SmartCarrierSense,
    .SetSCS = ql5290_SetSCS,
    .HeartBeatCheck = ql5290_heart_beat_check,
};

// Operations that are not listed stay null, because this chip doesn't need them.
constexpr ARCH_OPS kArchOps{
    .archGetCrcErrCnt = QlAsicGetCrcErrCnt,
    .archGetCCACnt = QlAsicGetCCACnt,
    .archGetChBusyCnt = QlAsicGetChBusyCnt,
    .archSetAutoFallBack = QlAsicSetAutoFallBack,
    .archAutoFallbackInit = QlAsicAutoFallbackInit,
    .archUpdateProtect = QlAsicUpdateProtectByFw,
    .archUpdateRtsThld = QlAsicUpdateRtsThldByFw,
    .archSwitchChannel = QlAsicSwitchChannel,
    .archResetBBPAgent = QlAsicResetBBPAgent,
    .archDevInfoUpdate = QlAsicSetDevMacByFw,
    .archBssInfoUpdate = QlAsicSetBssidByFw,
    .archStaRecUpdate = QlAsicSetStaRecByFw,
    .archDelWcidTab = QlAsicDelWcidTabByFw,
    .archSetWcidAAD_OM = QlAsicSetWcidAAD_OMByFw,
    .archAddRemoveKeyTab = QlAsicAddRemoveKeyTabByFw,
    .archSetMbssMode = QlAsicSetMbssMode,
    .archSetReptFuncEnable = QlAsicSetReptFuncEnableByFw,
    .archInsertRepeaterEntry = QlAsicInsertRepeaterEntryByFw,
    .archRemoveRepeaterEntry = QlAsicRemoveRepeaterEntryByFw,
    .archInsertRepeaterRootEntry = QlAsicInsertRepeaterRootEntryByFw,
    .archSetPiggyBack = QlAsicSetPiggyBack,
    .archSetGPTimer = QlAsicSetGPTimer,
    .archSetChBusyStat = QlAsicSetChBusyStat,
    .archGetTsfTime = QlAsicGetTsfTimeByFirmware,
    .archDisableBcnSntReq = Ql5290DisableBcnSntReq,
    .archEnableBcnSntReq = Ql5290EnableBcnSntReq,
    .archSetWmmParam = QlAsicSetWmmParam,
    .archSetEdcaParm = QlAsicSetEdcaParm,
    .archGetWmmParam = QlAsicGetWmmParam,
    .archSetRetryLimit = QlAsicSetRetryLimit,
    .archGetRetryLimit = QlAsicGetRetryLimit,
    .archSetSlotTime = QlAsicSetSlotTime,
    .archGetTxTsc = QlAsicGetTxTscByDriver,
    .archAddSharedKeyEntry = QlAsicAddSharedKeyEntry,
    .archRemoveSharedKeyEntry = QlAsicRemoveSharedKeyEntry,
    .archAddPairwiseKeyEntry = QlAsicAddPairwiseKeyEntry,
    .archRemovePairwiseKeyEntry = QlAsicRemovePairwiseKeyEntry,
    .archUpdateWCIDIVEIV = QlAsicUpdateWCIDIVEIV,
    .archUpdateWcidAttributeEntry = QlAsicUpdateWcidAttributeEntry,
    .archSetRtsSignalTA = QlAsicSetRtsSignalTA,
    .archSetBW = QlAsicSetBW,
    .archSetCtrlCh = ql_mac_set_ctrlch,
    .archWaitMacTxRxIdle = QlAsicWaitMacTxRxIdle,
    .archSetMacTxRx = QlAsicSetMacTxRxByFw,
    .archWaitPDMAIdle = QlAsicWaitPDMAIdle,
    .archCheckDMAIdle = QlAsicCheckDMAIdle,
    .archSetMacWD = QlAsicSetMacWD,
    .archTOPInit = QlAsicTOPInit,
    .archSetTmrCR = QlSetTmrCRByFw,
    .archSetMbssWdevIfAddr = QlAsicSetMbssWdevIfAddrGen2,
    .archSetMbssHwCRSetting = QlDmacSetMbssHwCRSetting,
    .archSetExtTTTTHwCRSetting = QlDmacSetExtTTTTHwCRSetting,
    .archSetExtMbssEnableCR = QlDmacSetExtMbssEnableCR,
    .archSetDbdcCtrl = QlAsicSetDbdcCtrlByFw,
    .archGetDbdcCtrl = QlAsicGetDbdcCtrlByFw,
    .archUpdateWtblVhtInfo = update_wtbl_vht_info,
    .archUpdateRxWCIDTable = QlAsicUpdateRxWCIDTableByFw,
    .archUpdateClientBfCap = ql_AsicClientBfCap,
    .archUpdateBASession = QlAsicUpdateBASessionByFw,
    .archGetTidSn = QlAsicGetTidSnByDriver,
    .archUpdateStaRecBa = QlAsicUpdateStaRecBaByFw,
    .archSetSMPS = QlAsicSetSMPSByFw,
    .archRxHeaderTransCtl = QlAsicRxHeaderTransCtl,
    .archRxHeaderTaranBLCtl = QlAsicRxHeaderTaranBLCtl,
    .archFillRxBlkAndPktProcess = QLFillRxBlkAndPacketProcess,
    .archMcastEntryInsert = CmdMcastEntryInsert,
    .archMcastEntryDelete = CmdMcastEntryDelete,
    .archRtsOnOff = QlAsicRTSOnOff,
    .archAmpduEfficiencyAdjust = QlAsicAMPDUEfficiencyAdjust,
};

constexpr u32 TOP_CFG_THREE_STREAMS = 1 << 24, TOP_CFG_NO_VHT = 1 << 25;
constexpr u32 PHY_FEATURES_NO_VHT = 0x1313; // phy_feature_flags without VHT and wide channels

void detect_path_num_and_vht(VSMP_ADAPTER *pAd)
{
    const u32 cfg = reg_read(pAd, REG_TOP_CFG);
    if (!(cfg & TOP_CFG_THREE_STREAMS))
        return;
    pAd->chipCap.max_path_num = 3;
    if (cfg & TOP_CFG_NO_VHT)
        pAd->chipCap.phy_feature_flags = PHY_FEATURES_NO_VHT;
}

} // namespace

void ql5290_init(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_OFF, "%s()-->", __func__);
    CHIP_CAP &cap = pAd->chipCap;
    cap = kCapabilities;
    detect_path_num_and_vht(pAd);
    cap.default_bin_image = ql5290_get_default_bin_image(pAd);
    cap.default_bin_file = ql5290_get_default_bin_image_file(pAd);
    ql5290_use_built_in_firmware(pAd);

    pAd->chipOps = kChipOps;
    Ql5290AsicArchOpsInit(pAd);
    ql_phy_probe(pAd);

    cap.tx_hw_hdr_len = cap.txd_size;
    cap.rx_hw_hdr_len = cap.rxd_size;
    pAd->RateAlg = cap.rate_alg;
    ql_chip_bcn_parameter_init(pAd);
    cap.rx_ddone_check = is_e3(pAd);
    pAd->SegmentedLogDump = 1;
    LOG(LOG_HW, LOG_OFF, "<--%s()", __func__);
}

void Ql5290AsicArchOpsInit(VSMP_ADAPTER *pAd) { pAd->archOps = kArchOps; }
