// Private commands for settings of a whole radio: thresholds, preamble, slot time, transmit power and counters.
#include "ql_wifi/embedded/ap/ap_protection.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/power/tx_power.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/test_mode/ate_rx.h"

#include <algorithm>

// --- compatibility with older stations ------------------------------------------------------------------------------
static bool Set_ShortSlot_Proc(VSMP_ADAPTER *pAd, char *value)
{
    if (!VS_CfgSetShortSlot(pAd, value))
        return false;
    LOG(LOG_CFG, LOG_TRACE, "Set_ShortSlot_Proc::(ShortSlot=%d)\n", pAd->CommonCfg.bUseShortSlotTime[0]);
    return true;
}

static bool Set_BGProtection_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_with_index_of_request(pAd);
    const s32 wanted = parse_number(value);
    if (!bss || wanted < 0 || wanted > 2)
        return false;
    pAd->CommonCfg.UseBGProtection = u8(wanted);
    ApUpdateCapabilityAndErpIe(pAd, bss);
    LOG(LOG_CFG, LOG_TRACE, "Set_BGProtection_Proc::(BGProtection=%ld)\n", wanted);
    return true;
}

// --- frames ---------------------------------------------------------------------------------------------------------
static bool Set_PktAggregate_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const s32 on = parse_number(value);
    if (on < 0 || on > 1)
        return false;
    pAd->CommonCfg.bAggregationCapable = pAd->CommonCfg.bPiggyBackCapable = u8(on);
    AsicSetPiggyBack(pAd, u8(on));
    LOG(LOG_CFG, LOG_TRACE, "Set_PktAggregate_Proc::(AGGRE=%d)\n", on);
    return apply_setting_changes(pAd, nullptr, UPDATE_ALL_BEACONS);
}

static bool Set_RTSThreshold_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 most = 0xFFFFF; // the chip's threshold has 20 bits
    WDEV *wdev = wdev_of_request(pAd);
    if (!*value)
        LOG(LOG_CFG, LOG_ERROR, "Usage:\niwpriv vnN set RTSThreshold=[length]\n");
    if (!*value || !wdev)
        return false;
    const u32 bytes = std::min(u32(parse_number(value)), most);
    if (set_rts_len_thld_of_band(wdev, bytes) != STATUS_OK)
        return false;
    LOG(LOG_CFG, LOG_OFF, "%s: set wdev%d rts length threshold=%d(0x%x)\n", __func__, wdev->wdev_idx, bytes, bytes);
    return true;
}

static bool Set_FragThreshold_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr s32 least = 256, most = 2346;
    WDEV *wdev = wdev_of_request(pAd);
    if (!*value || !wdev)
        return false;
    s32 bytes = parse_number(value);
    bytes = bytes < least || bytes > most ? most : bytes & ~1;
    wlan_config_set_frag_thld(wdev, u32(bytes)); // keeps the value for the next start of the interface
    wlan_operate_set_frag_thld(wdev, u32(bytes));
    LOG(LOG_CFG, LOG_OFF, "%s::set wdev%d FragThreshold=%d)\n", __func__, wdev->wdev_idx, bytes);
    return true;
}

// --- power ----------------------------------------------------------------------------------------------------------
static bool Set_TxPower_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr s32 most = 100; // a negative number has the same effect as 100
    const WDEV *wdev = wdev_of_request(pAd);
    if (!wdev)
        return false;
    const u8 band = HcGetBandByWdev(wdev);
    LOG(LOG_ANY, LOG_OFF, "%s: BandIdx = %d \n", __func__, band);
    const s32 percent = parse_number(value);
    u32 &stored = pAd->CommonCfg.TxPowerPercentage[band];
    if (percent <= most)
        stored = pAd->CommonCfg.TxPowerConfigured[band] = u32(percent);
    const bool taken = percent <= most && apply_tx_power_by_channel_switch(pAd, wdev);
    LOG(LOG_CFG, LOG_TRACE, "Set_TxPower_Proc: BandIdx: %d, (TxPowerPercentage=%ld)\n", band, stored);
    return taken;
}

// --- displays and counters ------------------------------------------------------------------------------------------
static bool Set_Debug_MonitorAddr(VSMP_ADAPTER *pAd, char *value)
{
    u8 addr[ADDR_LEN];
    const char *rest = parse_colon_mac(value, addr);
    if (!rest || *rest)
        return false;
    os_move_mem(pAd->MonitorAddr, addr, ADDR_LEN);
    return true;
}

// Clears the counters of frames and errors. The running totals of busy time are kept, because their readers subtract an
// earlier total. The MIB buckets (airtimes of the last second) and the latest signal measurements are kept, too.
static void clear_mac_counters(MacCounters &counters)
{
    MacCounters cleared;
    os_zero_mem(&cleared, sizeof cleared);
    cleared.OneSecMibBucket = counters.OneSecMibBucket;
    cleared.MibBucket = counters.MibBucket;
    os_move_mem(cleared.MibLastBusyTotal, counters.MibLastBusyTotal, sizeof cleared.MibLastBusyTotal);
    os_move_mem(cleared.ChBusyTotal, counters.ChBusyTotal, sizeof cleared.ChBusyTotal);
    cleared.ChannelQuality = counters.ChannelQuality;
    os_move_mem(cleared.AvgRssi, counters.AvgRssi, sizeof cleared.AvgRssi);
    os_move_mem(cleared.LastRssi, counters.LastRssi, sizeof cleared.LastRssi);
    os_move_mem(cleared.AvgSnr, counters.AvgSnr, sizeof cleared.AvgSnr);
    counters = cleared;
}

static bool Set_ResetStatCounter_Proc(VSMP_ADAPTER *pAd, char *)
{
    constexpr u8 any_wcid = 0;
    LOG(LOG_CFG, LOG_TRACE, "==>Set_ResetStatCounter_Proc\n");
    NICUpdateRawCounters(pAd); // resets the chip's counters by reading them
    clear_mac_counters(*pAd);
    TX_STATISTIC dropped;
    const Status status = QlCmdGetTxStatistic(pAd, TX_STATISTIC_COUNTS, any_wcid, &dropped);
    QL_ATEUpdateRxStatistic(pAd, ATE_RX_STAT_RESET, nullptr);
    for (MAC_TABLE_ENTRY &entry : pAd->MacTab.Content)
        entry.TxBf.sounding_count = entry.TxBf.no_sounding_count = entry.TxBf.feedback_count = 0;
    return status == STATUS_OK;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"ShortSlot", Set_ShortSlot_Proc},
    {"BGProtection", Set_BGProtection_Proc},
    {"TxPreamble",
     run_setting_command<VALUE_ROW{
         .field = &COMMON_CONFIG::TxPreamble, .most = 1, .line = "Set_TxPreamble_Proc::(TxPreamble=%ld)\n"}>},
    {"TxBurst", run_setting_command<VALUE_ROW{
                    .field = &COMMON_CONFIG::bEnableTxBurst, .most = 1, .line = "Set_TxBurst_Proc::(TxBurst=%d)\n"}>},
    {"PktAggregate", Set_PktAggregate_Proc},
    {"RTSThreshold", Set_RTSThreshold_Proc},
    {"FragThreshold", Set_FragThreshold_Proc},
    {"TxPower", Set_TxPower_Proc},
    {"ShowRF",
     run_setting_command<VALUE_ROW{.field = &CommonConfiguration::ShowRF, .least = 1, .most = 1, .otherwise = 0}>},
    {"DebugMntAddr", Set_Debug_MonitorAddr},
    {"ResetCounter", Set_ResetStatCounter_Proc},
};
const COMMAND_FILE radio_cmds{.set = kSet};
