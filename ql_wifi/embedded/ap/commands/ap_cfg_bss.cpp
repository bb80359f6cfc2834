#include "ql_wifi/embedded/ap/commands/ap_cfg_bss.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"
#include "ql_wifi/embedded/common/beacon/tim.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

// --- SSID -----------------------------------------------------------------------------------------------------------
// Sets the SSID. If it changes, also deletes the BSS's cached PMKs: they come from 802.1X authentications for the old
// SSID.
void set_ssid_and_clear_pmks(VSMP_ADAPTER *pAd, MBSS_ENTRY *bss, const char *ssid, u32 len)
{
    if (bss->SsidLen != len || !os_equal_mem(bss->Ssid, ssid, len))
        delete_cached_pmks(pAd, bss->wdev.func_idx);
    os_zero_mem(bss->Ssid, sizeof bss->Ssid);
    os_move_mem(bss->Ssid, ssid, len);
    bss->SsidLen = u8(len);
}

bool Set_AP_SSID_Proc(VSMP_ADAPTER *pAd, char *ssid)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    const std::size_t len = std::strlen(ssid);
    if (!bss || len > SSID_LEN_MAX)
        return false;
    set_ssid_and_clear_pmks(pAd, bss, ssid, u32(len));
    const bool taken = restart_band_of(pAd, &bss->wdev);
    LOG(LOG_CFG, LOG_TRACE, "I/F(vn%d) Set_SSID_Proc::(Len=%d,Ssid=%s)\n", bss->wdev.func_idx, bss->SsidLen, bss->Ssid);
    return taken;
}

static void set_hidden_ssid_and_wps(WDEV *wdev, s32 hide) // Also updates WPS, because WPS 2.0 needs a visible SSID.
{
    MBSS_ENTRY *bss = bss_of(wdev);
    bss->HideSSID = u8(hide);
    update_wps_availability(wdev->sys_handle, bss);
}

// --- beacons and rates ----------------------------------------------------------------------------------------------
// Changes the beacon or DTIM period of all BSSs. False: the value is out of range, or the firmware refused it.
template <class Period>
static bool set_beacon_or_dtim_period(VSMP_ADAPTER *pAd, Period &period, const char *value, u16 least, u16 most)
{
    const u16 wanted = u16(parse_number(value));
    if (wanted < least || wanted > most)
        return false;
    period = Period(wanted);
    pAd->ApCfg.DtimCount = 0; // the old count may be larger than the new period
    return apply_setting_changes(pAd, nullptr, UPDATE_BSS_INFO | UPDATE_ALL_BEACONS);
}

static bool Set_DtimPeriod_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const bool taken = set_beacon_or_dtim_period(pAd, pAd->ApCfg.DtimPeriod, value, 1, 255);
    LOG(LOG_CFG, LOG_TRACE, "Set_DtimPeriod_Proc::(DtimPeriod=%d)\n", pAd->ApCfg.DtimPeriod);
    return taken;
}

static bool Set_BeaconPeriod_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const bool taken = set_beacon_or_dtim_period(pAd, pAd->CommonCfg.BeaconPeriod, value, 20, 1023);
    if (taken)
        QBSS_LoadAlarmReset(pAd); // the channel load alarm counts in beacons
    LOG(LOG_CFG, LOG_TRACE, "Set_BeaconPeriod_Proc::(BeaconPeriod=%d)\n", pAd->CommonCfg.BeaconPeriod);
    return taken;
}

static bool Set_BasicRate_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 all = 4095;
    const MBSS_ENTRY *bss = bss_of_request(pAd);
    const u32 rates = u32(parse_number(value));
    if (!bss || rates > all)
        return false;
    const u8 band = HcGetBandByWdev(&bss->wdev);
    pAd->CommonCfg.BasicRateBitmap[band] = rates;
    for (WDEV *wdev : pAd->wdev_list) { // BSSs that are down calculate their rates when they start
        if (!wdev || wdev->wdev_type != WDEV_TYPE_AP || !HcIsRadioAcq(wdev) || HcGetBandByWdev(wdev) != band)
            continue;
        MlmeUpdateTxRates(pAd, FALSE, wdev->func_idx);
        MlmeUpdateHtTxRates(pAd, wdev->func_idx);
    }
    apply_setting_changes(pAd, nullptr, UPDATE_ALL_BEACONS);
    LOG(LOG_CFG, LOG_TRACE, "Set_BasicRate_Proc::(BasicRateBitmap=0x%08lx)\n", rates);
    return true;
}

static bool Set_AP_WmmCapable_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    const u8 capable = u8(parse_number(value));
    if (!bss || capable > 1)
        return false;
    bss->wdev.bWmmCapable = bss->bWmmCapableSaved = capable;
    apply_setting_changes(pAd, &bss->wdev, UPDATE_HT_VHT);
    LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) Set_WmmCapable_Proc::(bWmmCapable=%d)\n", bss->wdev.func_idx, capable);
    return true;
}

// Debug command: changes the state of the BSS's beacon buffer. An idle buffer keeps its state.
static bool Set_BcnStateCtrl_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    const u8 state = u8(parse_number(value));
    if (pAd->chipCap.hif_type != HIF_QL) {
        LOG(LOG_CFG, LOG_ERROR, "%s: chipCap is not HIF_QL\n", __func__);
        return false;
    }
    if (!bss || state < BCN_TX_IDLE || state > 3) {
        LOG(LOG_CFG, LOG_ERROR, "%s: bcn_state is incorrect!!\n", __func__);
        return false;
    }
    BCN_BUF &buf = bss->wdev.bcn_buf;
    if (buf.bcn_state == BCN_TX_IDLE)
        return true;
    log_args<log_line>(LOG_ANY, LOG_OFF, "MBSSID[%d], bcn_buf.bcn_state = %d, will change to %d\n", bss->wdev.func_idx,
                       buf.bcn_state, state);
    const BhOff off;
    buf.bcn_state = state;
    return true;
}

// --- TIM frames that the chip sends by itself --------------------------------------------------------------------
enum : u32 {
    REG_TIM_KIND = 0x242DC, // one byte for each OmacIdx from 0 to 3
    REG_TIM_CTRL = 0x24328,
    REG_TIM_ARBITER = 0x20A10,
    REG_TIM_HOLD = 0x20A80,
    REG_TIM_SENDERS = 0x20D58, // one bit for each OmacIdx; the next register gets the same value
};
struct TIM_REGS {
    u32 enable, interval;
};
static constexpr TIM_REGS kTimRegs[] = {
    // The last two rows share an enable register.
    {0x242E8, 0x243B8},
    {0x242EC, 0x243BC},
    {0x242F0, 0x243C0},
    {0x242F0, 0x243C4},
};

static void start_hw_tim_frames(VSMP_ADAPTER *pAd, u32 own, u32 beacons)
{
    const TIM_REGS &regs = kTimRegs[own];
    reg_update(pAd, REG_TIM_KIND, 0xFFu << 8 * own, 0x50u << 8 * own);
    const u32 enable = (reg_read(pAd, regs.enable) & ~0x3FFFFu) | 0x80002800;
    reg_write(pAd, regs.enable, enable);
    log_args<log_line>(LOG_ANY, LOG_OFF, "u4TtttEnCr = %x, Value = %x\n", regs.enable, enable);
    const u32 interval = beacons * pAd->CommonCfg.BeaconPeriod;
    reg_write(pAd, regs.interval, interval);
    log_args<log_line>(LOG_ANY, LOG_OFF, "u4TtttIntervelCr = %x, Value = %x\n", regs.interval, interval);
    reg_update(pAd, REG_TIM_CTRL, 0x9B, 0x9B);
    reg_update(pAd, REG_TIM_ARBITER, 1u << 31, 1u << 31);
    reg_write(pAd, REG_TIM_HOLD, 0);
}

static bool Set_AP_TimEnable_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    const u32 beacons = u32(parse_number(value));
    if (!bss || beacons >= 256) {
        LOG(LOG_CFG, LOG_ERROR, "%s: interval is incorrect!!\n", __func__);
        return false;
    }
    WDEV &wdev = bss->wdev;
    if (!wdev_tim_buf_init(pAd, &wdev.bcn_buf.tim_buf)) {
        LOG(LOG_CFG, LOG_ERROR, "%s: tim packet init failed!\n", __func__);
        return false;
    }
    const u32 own = wdev.OmacIdx < std::size(kTimRegs) ? wdev.OmacIdx : 0;
    LOG(LOG_CFG, LOG_ERROR, "%s: BssidIdxMapped = %d, OmacIdx = %x\n", __func__, own, wdev.OmacIdx);
    if (beacons)
        start_hw_tim_frames(pAd, own, beacons);
    const u32 sender = 1u << wdev.OmacIdx % 32, others = reg_read(pAd, REG_TIM_SENDERS) & ~sender;
    const u32 senders = beacons ? others | sender : others;
    reg_write(pAd, REG_TIM_SENDERS, senders);
    reg_write(pAd, REG_TIM_SENDERS + 4, senders);
    AsicSetExtTTTTHwCRSetting(pAd, wdev.func_idx, beacons != 0);
    return true;
}

static bool set_tim_update_proc(VSMP_ADAPTER *pAd, char *)
{
    APMakeAllTimFrame(pAd);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"SSID", Set_AP_SSID_Proc, CMD_FOR_BSS},
    {"HideSSID",
     run_setting_command<VALUE_ROW{.field = stored_by<set_hidden_ssid_and_wps>,
                                   .mask = 0xFF,
                                   .most = 1,
                                   .line = "IF(vn%d) Set_HideSSID_Proc::(HideSSID=%d)\n",
                                   .then = UPDATE_BEACON}>,
     CMD_FOR_BSS},
    {"DtimPeriod", Set_DtimPeriod_Proc, CMD_FOR_BSS},
    {"BeaconPeriod", Set_BeaconPeriod_Proc, CMD_FOR_BSS},
    {"BasicRate", Set_BasicRate_Proc, CMD_FOR_BSS},
    {"DisableOLBC", run_setting_command<VALUE_ROW{.field = &COMMON_CONFIG::DisableOLBC, .most = 1}>, CMD_FOR_BSS},
    {"NoForwarding",
     run_setting_command<VALUE_ROW{.field = &MBSS_ENTRY::NoForwarding,
                                   .most = 1,
                                   .line = "IF(vn%d) Set_NoForwarding_Proc::(NoForwarding=%ld)\n"}>,
     CMD_FOR_BSS},
    {"NoForwardingBTNBSSID",
     run_setting_command<VALUE_ROW{.field = &AP_CFG::NoForwardingBTNBSSID,
                                   .most = 1,
                                   .line = "Set_NoForwardingBTNSSID_Proc::(NoForwarding=%ld)\n"}>,
     CMD_FOR_BSS},
    {"VLANID",
     run_setting_command<VALUE_ROW{
         .field = &MBSS_ENTRY::VLAN_VID, .mask = 0xFFFF, .line = "IF(vn%d) Set_VLANID_Proc::(VLAN_VID=%d)\n"}>,
     CMD_FOR_BSS},
    {"VLANPriority",
     run_setting_command<VALUE_ROW{.field = &MBSS_ENTRY::VLAN_Priority,
                                   .mask = 0xFFFF,
                                   .line = "IF(vn%d) Set_VLANPriority_Proc::(VLAN_Priority=%d)\n"}>,
     CMD_FOR_BSS},
    {"VLANTag",
     run_setting_command<VALUE_ROW{.field = &MBSS_ENTRY::VLAN_Tag,
                                   .mask = 0xFF,
                                   .most = 1,
                                   .line = "IF(vn%d) Set_VLAN_TAG_Proc::(VLAN_Tag=%d)\n"}>,
     CMD_FOR_BSS},
    {"WmmCapable", Set_AP_WmmCapable_Proc, CMD_FOR_BSS},
    {"UAPSDCapable",
     run_setting_command<VALUE_ROW{
         .field = &MBSS_ENTRY::UapsdCapable, .most = 1, .otherwise = 1, .then = UPDATE_BEACON}>,
     CMD_FOR_BSS},
    {"trigger_tim", set_tim_update_proc},
    {"TimEnable", Set_AP_TimEnable_Proc, CMD_FOR_BSS},
    {"BcnStateCtrl", Set_BcnStateCtrl_Proc, CMD_FOR_BSS},
};
const COMMAND_FILE ap_cfg_bss_cmds{.set = kSet};
