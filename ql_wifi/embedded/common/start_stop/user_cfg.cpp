#include "ql_wifi/embedded/common/start_stop/user_cfg.h"

#include "ql_wifi/chip/ql5290_scs.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/channels/bss_table.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/embedded/security/sec_defaults.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mac/tmr.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/txbf/airtime/vow_cfg.h"

#include <algorithm>
#include <utility>

// --- defaults of the radio -------------------------------------------------------------------------------------------
static constexpr COMMON_CONFIG kCommon{
    .Channel = 1,
    .BeaconPeriod = 100,
    .TxPreamble = 2,               // 2: automatic
    .BasicRateBitmap = {0xF, 0xF}, // the rates 1, 2, 5.5 and 11 Mbit/s are basic rates
    .TxPowerPercentage = {100, 100},
    .TxPowerConfigured = {100, 100},
    .EDCCACtrl = {TRUE, TRUE},
    .NetTxqLen = 3000,
    .bEnableTxBurst = TRUE,
    .TxBASize = 7,
    .HtDisallowTKIP = TRUE,
    .HtMimoPs = TRUE,
    .bBssCoexEnable = TRUE,
    .PsRetrieve = TRUE,
    .HTC_ICV_Err_TH = 5,
    .CNUpdate = 0xFF,
    .NdpaInterval = 10,
};

static void set_adapter_defaults(VSMP_ADAPTER *pAd)
{
    constexpr u8 beamforming = 90;
    os_move_mem(&pAd->CommonCfg, &kCommon, sizeof kCommon);
    set_obss_scan_defaults(&pAd->CommonCfg);
    pAd->RfIcType = 1;
    pAd->BfDefault = beamforming;
    pAd->TxAggAdjsut = TRUE;
    pAd->RateAlg = pAd->chipCap.rate_alg;
    pAd->RateAdaptInterval = 500;
    pAd->QuickResponseInterval = 100;
    pAd->chipCap.TmrVer = is_e3(pAd);
    // Clears the driver's copy of the firmware's settings, because the firmware starts again with its defaults.
    os_zero_mem(static_cast<FirmwareSettings *>(pAd), sizeof(FirmwareSettings));
    pAd->PbcUpBound[4] = 32;

    pAd->bLocalAdminMAC = FALSE; // MAC addresses come from the EEPROM, unless the profile contains addresses
    pAd->E2pAccessMode = 0;
    os_zero_mem(pAd->MbssAddress, sizeof pAd->MbssAddress);
    os_zero_mem(pAd->BfBackOffOn, sizeof pAd->BfBackOffOn);
    os_zero_mem(pAd->IgmpSnEnable, sizeof pAd->IgmpSnEnable);
}

static void init_block_ack_config_and_table(VSMP_ADAPTER *pAd)
{
    constexpr u32 window = 64, immediate = 1, mimo_ps_off = 3;
    u32 capability = word_with_field(0, BA_CAP_RX_WINDOW, window) | word_with_field(0, BA_CAP_TX_WINDOW, window);
    capability |=
        word_with_field(0, BA_CAP_POLICY, immediate) | word_with_field(0, BA_CAP_MIMO_PS, mimo_ps_off) | BA_CAP_AUTO;
    LOG(LOG_CFG, LOG_TRACE, "--> UserCfgInit. BACapability = 0x%x", capability);
    pAd->CommonCfg.BACapability = pAd->CommonCfg.REGBACapability = capability & ~BA_CAP_AUTO;
    BATableInit(pAd);
}

// --- BSSs and links --------------------------------------------------------------------------------------------------
// Resets the settings that an interface has from the last profile or from commands. Network device, index in wdev_list
// and data path functions are kept.
static void set_interface_defaults(WDEV &wdev)
{
    wdev.PhyMode = WMODE_2G;
    wdev.channel = kCommon.Channel;
    wdev.CentralChannel = 0;
    wdev.bWmmCapable = wdev.EdcaIdx = wdev.IgmpSnoopEnable = wdev.IgmpSnoopByCommand = 0;
    wdev.bAutoTxRateSwitch = TRUE;
    wdev.HTPhyMode = wdev.MaxHTPhyMode = wdev.MinHTPhyMode = wdev.MgmtTxRate = {};
    os_zero_mem(&wdev.DesiredHtPhyInfo, sizeof wdev.DesiredHtPhyInfo);
    wdev.non_erp_sta = 0; // the station table is cleared as well, so no 802.11b station is left
    wdev.ForbidTx = FORBID_TX_NOT_READY;
    wdev.csa_count = 0;
    os_zero_mem(&wdev.asked, sizeof wdev.asked);
    wdev_protect_init(&wdev);
    clear_security_except_timers(&wdev.SecConfig);
    wdev.PortSecured = 0;
}

static void set_wsc_defaults(VSMP_ADAPTER *pAd, WSC_CTRL &wsc)
{
    os_zero_mem(&wsc, sizeof wsc);
    wsc.pAd = pAd;
    wsc.WscConfigMethods = 0x238C;
    wsc.WscSecurityMode = 3;
    wsc.bWpsEnable = wsc.bEnableWpsV2 = wsc.bWCNTest = wsc.bCheckMultiByte = TRUE;
    wsc.WscFragSize = 128;
    wsc.SetupLockTime = 60;
    wsc.MaxPinAttack = 3;
}

static void set_bss_defaults(VSMP_ADAPTER *pAd, MBSS_ENTRY &bss)
{
    set_interface_defaults(bss.wdev);
    TIM_BUF &tim = bss.wdev.bcn_buf.tim_buf;
    VSMPFreeNdisPacket(pAd, std::exchange(tim.TimPkt, nullptr));
    tim.bTimSntReq = FALSE;
    if (bss.WscControl.WscPinFailed) // WscControl is cleared below, but the disclosed PIN must stay refused
        remember_disclosed_pin(pAd, bss.WscControl.WscLastPinCode);
    u8 *const behind_interface = reinterpret_cast<u8 *>(&bss) + sizeof bss.wdev;
    os_zero_mem(behind_interface, sizeof bss - sizeof bss.wdev);
    set_wsc_defaults(pAd, bss.WscControl);
    bss.DesiredTxSetting.MCS = MCS_AUTO;
    bss.PMKCachePeriod = 60000; // ticks
    for (u8 &byte : bss.SecRandom)
        byte = RandomByte(pAd);
    for (u8 &byte : bss.SecRandomTail)
        byte = RandomByte(pAd);
}

static void set_link_defaults(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    set_interface_defaults(link.wdev);
    set_wsc_defaults(pAd, link.WscControl);
    link.WscControl.bCheckMultiByte = FALSE; // other networks may have non-ASCII characters in their SSID
    link.bValid = FALSE;
    os_zero_mem(static_cast<LINK_CONFIG *>(&link), sizeof(LINK_CONFIG));
    link.DesiredTxSetting = {.MCS = MCS_AUTO};
}

static void reset_access_point_config(VSMP_ADAPTER *pAd)
{
    AP_CFG &ap = pAd->ApCfg;
    ap.BssidNum = 1;
    ap.ApCliNum = 1;
    ap.DtimPeriod = 1;
    ap.StaIdleTimeout = 480;
    ap.EntryLifeCheck = 1024;
    ap.NoForwardingBTNBSSID = ap.AutoChannelMask = 0;
    ap.AutoChannelAtBootup = ap.AutoChannelSkipListNum = 0;
    ap.AutoChannelAlg = 0;
    os_zero_mem(ap.ACSCheckTime, sizeof ap.ACSCheckTime);
    os_zero_mem(ap.ACSCheckCount, sizeof ap.ACSCheckCount);
    ap.ApCliUapsdSet = ap.MACRepeaterOuiMode = 0;
    os_zero_mem(ap.PMKIDCache, sizeof ap.PMKIDCache); // the cached keys may belong to other networks
    if (ap.RepeaterEnable)
        RepeaterCtrlExit(pAd);

    for (u32 i = 0; i < std::min<u32>(pAd->chipCap.bcn_slot_num, MAX_MBSSID_NUM); i++)
        set_bss_defaults(pAd, ap.MBSSID[i]);
    for (APCLI_ENTRY &link : ap.ApCliTab)
        set_link_defaults(pAd, link);
}

// --- defaults of radar detection ------------------------------------------------------------------------------------
static void set_dfs_defaults(VSMP_ADAPTER *pAd)
{
    constexpr u8 by_channel = 255;
    pAd->Dot11_H = {.RDMode = RD_SILENCE_MODE, .CSPeriod = 10, .ChMovingTime = 65};
    os_zero_mem(&pAd->DfsParameter, sizeof pAd->DfsParameter);
    pAd->DfsParameter.DfsZeroWaitCacTime = by_channel;
    os_zero_mem(&pAd->BgndScanCtrl, sizeof pAd->BgndScanCtrl);
    DfsParamInit(pAd);
}

// --- debugging, beamforming and WPS ----------------------------------------------------------------------------------
static void reset_debug_beamforming_and_wps(VSMP_ADAPTER *pAd)
{
    pAd->KtoFlashDebug = pAd->ThroughputBurst = pAd->BurstWithoutRts = 0;
    pAd->PDMAMonitorEn = pAd->PSEMonitorEn = FALSE;
    pAd->ForceShortGI = pAd->ForceGF = pAd->HtLinkAdapt = pAd->ShowRF = 0;
    os_zero_mem(pAd->MonitorAddr, sizeof pAd->MonitorAddr);
    os_zero_mem(static_cast<Beamforming *>(pAd), sizeof(Beamforming));
    os_zero_mem(static_cast<ReceiveVectors *>(pAd), sizeof(ReceiveVectors));
    TmrCtrlExit(pAd);
    os_zero_mem(pAd->WscOobPassphrase, sizeof pAd->WscOobPassphrase);
    os_zero_mem(&pAd->WscPBCStations, sizeof pAd->WscPBCStations);
    pAd->WscPBCOverlap = FALSE;
}

// Clears the results of earlier scans: the networks found may no longer exist.
static void reset_scan_and_coexistence_state(VSMP_ADAPTER *pAd)
{
    os_zero_mem(&pAd->ScanTab, sizeof pAd->ScanTab);
    BssTableInit(&pAd->ScanTab);
    SCAN_CTRL &scan = pAd->ScanCtrl;
    scan.ScanType = scan.BssType = scan.Channel = scan.SsidLen = scan.IsCancelled = 0;
    os_zero_mem(scan.Ssid, sizeof scan.Ssid);
    pAd->ScanWdev = nullptr;
    pAd->CoexScanChannel = pAd->CoexScanSecondarySide = pAd->CoexScanNeeds20MHz = 0;
    pAd->CoexScanTime = 0;
    pAd->CoexFlags = pAd->CoexFallbackTo20 = pAd->BSSCoexist2040 = pAd->BssCoexApCnt = 0;
    os_zero_mem(pAd->BcnWatch, sizeof pAd->BcnWatch);
    pAd->LastScanTime = 0;
    os_zero_mem(&pAd->AutoChCtrl, sizeof pAd->AutoChCtrl);
}

// Resets the values in wpf_cfg and wpf_op. Interfaces that go down keep these records, and would otherwise use values
// of the last profile.
static void reset_wlan_config_and_operate(VSMP_ADAPTER *pAd)
{
    wpf_exit(pAd);
    wpf_config_init(pAd);
    wpf_init(pAd);
}

void UserCfgInit(VSMP_ADAPTER *pAd)
{
    LOG(LOG_CFG, LOG_TRACE, "--> UserCfgInit");
    reset_wlan_config_and_operate(pAd);
    set_adapter_defaults(pAd);
    init_block_ack_config_and_table(pAd);
    vsmp_tx_swq_init(pAd);
    // Clears the TXOP bursts that were active or requested when the card last went down.
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_DYNAMIC_BE_TXOP);
    os_zero_mem(static_cast<BurstTuning *>(pAd), sizeof(BurstTuning));
    pAd->OpStatusFlags &= ~(OP_STATUS_EDCA_SILENT | OP_STATUS_SHORT_PREAMBLE);
    pAd->OpStatusFlags |= OP_STATUS_DEFAULTS;
    greenap_init(&pAd->GreenAp);
    reset_access_point_config(pAd);
    os_zero_mem(&pAd->MacTab, sizeof pAd->MacTab);
    pAd->bRegAccessBlocked = FALSE;
    set_dfs_defaults(pAd);
    PartialScanInit(pAd);
    reset_scan_and_coexistence_state(pAd);
    reset_debug_beamforming_and_wps(pAd);
    vow_set_defaults(pAd);
    pAd->IqDumpPath = "/tmp/WifiSpectrum_IQ.txt";
    pAd->GainDumpPath = "/tmp/WifiSpectrum_LNA_LPF.txt";
    ql5290_scs_set_defaults(pAd);
    LOG(LOG_CFG, LOG_TRACE, "<-- UserCfgInit");
}

void UserCfgExit(VSMP_ADAPTER *pAd) { wdev_config_init(pAd); }
void CfgInitHook(VSMP_ADAPTER *) {}
