// Private commands for the background scan, in which the second receive path measures other channels.
#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"
#include "ql_wifi/embedded/ap/channel/off_channel_rx_path.h"
#include "ql_wifi/mcu/cmd_channel.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

static bool set_background_scan(VSMP_ADAPTER *pAd, char *value)
{
    BackgroundScanStart(pAd, u8(os_str_tol(value, nullptr, 10)));
    return true;
}

static bool set_background_scan_cfg(VSMP_ADAPTER *pAd, char *value)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    s32 wanted[7];
    if (parse_number_list(value, wanted) != std::size(wanted)) {
        LOG(LOG_CFG, LOG_ERROR, "Format Error!\n");
        LOG(LOG_CFG, LOG_ERROR,
            "iwpriv vn0 set bgndscancfg=[Scan_Duration]-[Partial_Scan_Interval]-[Noisy_TH]-[BusyTime_TH]-[IPI_TH]-"
            "[Driver_trigger_Support]-[BGND_Support] \n");
        return true;
    }
    scan.ScanDuration = u16(wanted[0]);
    scan.PartialScanInterval = u32(wanted[1]);
    scan.NoisyThreshold = u8(wanted[2]);
    scan.BusyTimeThreshold = u32(wanted[3]);
    scan.IPIIdleThreshold = u32(wanted[4]);
    scan.DriverTriggerSupport = u8(wanted[5]);
    // The background scan can't be switched on if the second receive path can't listen to another channel.
    scan.BgndScanSupport = can_receive_off_channel(pAd) ? u8(wanted[6]) : u8(0);
    return true;
}

// Reads numbers that are separated by ":". Missing numbers become 0. The number with the index hexadecimal_item is
// hexadecimal.
static void parse_byte_list(const char *text, std::span<u8> bytes, u32 hexadecimal_item)
{
    for (u32 i = 0; i < bytes.size(); i++) {
        while (*text == ':')
            text++;
        bytes[i] = *text ? u8(os_str_tol(text, nullptr, i == hexadecimal_item ? 16 : 10)) : u8(0);
        while (*text && *text != ':')
            text++;
    }
}

static bool set_background_scan_test(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 rx_path = 4;
    u8 item[8];
    parse_byte_list(value, std::span(item).first(7), rx_path);
    item[7] = 0;
    LOG(LOG_SEC, LOG_TRACE, "%s  Bandidx=%d, BW=%d, CtrlCh=%d, CenCh=%d, Reason=%d, RxPath=%d\n", __func__, item[6],
        item[2], item[0], item[1], item[5], item[4]);
    const auto word = [&item](u32 at) {
        return u32(item[at]) | u32(item[at + 1]) << 8 | u32(item[at + 2]) << 16 | u32(item[at + 3]) << 24;
    };
    return BackgroundScanTest(pAd, word(0), word(4)) == STATUS_OK;
}

static bool set_background_scan_notify(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 none = ~0u;
    u8 item[2];
    parse_byte_list(value, item, none);
    LOG(LOG_SEC, LOG_TRACE, "%s  NotifyFunc=%d, BgndScanStatus=%d\n", __func__, item[0], item[1]);
    return QlCmdBgndScanNotify(pAd, u32(item[0]) | u32(item[1]) << 8) == STATUS_OK;
}

static bool show_background_scan_info(VSMP_ADAPTER *pAd, char *)
{
    const BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const MIB_SECOND_BUCKET &second = pAd->OneSecMibBucket;
    LOG(LOG_RX, LOG_OFF, " Background scan support = %d\n", scan.BgndScanSupport);
    if (scan.BgndScanSupport != 1)
        return true;
    LOG(LOG_RX, LOG_OFF, "===== Configuration ===== \n");
    LOG(LOG_RX, LOG_OFF, " Channel busy time Threshold = %d\n", scan.BusyTimeThreshold);
    LOG(LOG_RX, LOG_OFF, " Noisy Threshold = %d  \n", scan.NoisyThreshold);
    LOG(LOG_RX, LOG_OFF, " IPI Idle Threshold (*8us) = %d  \n", scan.IPIIdleThreshold);
    LOG(LOG_RX, LOG_OFF, " Scan Duration = %d ms\n", scan.ScanDuration);
    LOG(LOG_RX, LOG_OFF, " Partial Scan Interval = %d second\n", scan.PartialScanInterval);
    LOG(LOG_RX, LOG_OFF, " DriverTrigger support= %d \n", scan.DriverTriggerSupport);
    LOG(LOG_RX, LOG_OFF, "===== Status / Statistic ===== \n");
    LOG(LOG_RX, LOG_OFF, " One sec channel busy time = %d\n", second.ChannelBusyTime[0]);
    LOG(LOG_RX, LOG_OFF, " One sec My Tx Airtime = %d\n", second.MyTxAirtime[0]);
    LOG(LOG_RX, LOG_OFF, " One sec My Rx Airtime = %d\n", second.MyRxAirtime[0]);
    LOG(LOG_RX, LOG_OFF, " IPI Idle time = %d\n", scan.IPIIdleTime);
    LOG(LOG_RX, LOG_OFF, " Noisy = %d\n", scan.Noisy);
    LOG(LOG_RX, LOG_OFF, " Current state = %ld\n", pAd->Mlme.BgndScanMachine.CurrState);
    LOG(LOG_RX, LOG_OFF, " Scan type = %d\n", scan.ScanType);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"bgndscan", set_background_scan},
    {"bgndscancfg", set_background_scan_cfg},
    {"bgndscantest", set_background_scan_test},
    {"bgndscannotify", set_background_scan_notify},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {{"bgndscaninfo", show_background_scan_info}};
const COMMAND_FILE bgndscan_cmds{.set = kSet, .show = kShow};
