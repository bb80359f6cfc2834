// Private command "rx": "stat" returns measurements and counters of the receiver as text, and "vector" switches the
// chip's reports of RX vectors on or off.
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>
#include <utility>

namespace {

bool is_zero(const char *value) { return value && os_str_tol(value, nullptr, 10) == 0; }
u8 band_count(const VSMP_ADAPTER *pAd) { return pAd->CommonCfg.dbdc_mode ? 2 : 1; }

bool Set_Rx_Vector_Control(VSMP_ADAPTER *pAd, const char *value)
{
    const u8 on = !is_zero(value);
    if (!capable_net_admin())
        return false;
    for (u8 band = 0; band < band_count(pAd); band++)
        QlAsicSetMacTxRx(pAd, MAC_PATH_RXV, on, band);
    pAd->RxvStatOn = on;
    return true;
}

// --- command "stat" -------------------------------------------------------------------------------------------------
constexpr u32 high_half(u32 word) { return word >> 16; }
constexpr u32 low_half(u32 word) { return word & 0xFFFF; }
constexpr s32 signed_byte(u32 word, u32 number) { return s8(word >> 8 * number); }

template <class Values>
void add_value_per_rx_path(ReplyText &text, const char *format, const Values &values)
{
    for (u32 path = 0; path < 4; path++)
        text.add(format, path, values[path]);
}

void add_signal_levels(VSMP_ADAPTER *pAd, ReplyText &text)
{
    const RXV_STATISTIC &seen = pAd->RxvStat;
    const u32 rssi[] = {QlAsicGetRxStat(pAd, 8), QlAsicGetRxStat(pAd, 11)};
    s32 in_band[4], wide_band[4];
    for (u32 path = 0; path < 4; path++) {
        const bool second = path & 1;
        in_band[path] = signed_byte(rssi[path / 2], second ? 1 : 3);
        wide_band[path] = signed_byte(rssi[path / 2], second ? 0 : 2);
    }
    text.add("FreqOffsetFromRx   = %d\n", seen.FreqOffset);
    add_value_per_rx_path(text, "RCPI_%d             = %d\n", seen.Rcpi);
    add_value_per_rx_path(text, "FAGC_RSSI_IB_%d     = %d\n", seen.FagcRssiIB);
    add_value_per_rx_path(text, "FAGC_RSSI_WB_%d     = %d\n", seen.FagcRssiWB);
    add_value_per_rx_path(text, "Inst_IB_RSSI_%d     = %d\n", in_band);
    add_value_per_rx_path(text, "Inst_WB_RSSI_%d     = %d\n", wide_band);
    text.add("SNR                = %d\n", seen.Snr);
    text.add("ACIHitHigh         = %u\n", QlAsicGetRxStat(pAd, 13) >> 18 & 1);
    text.add("ACIHitLow          = %u\n", QlAsicGetRxStat(pAd, 12) >> 18 & 1);
}

// reports the frames since the last report
void report_and_reset_frame_counts(VSMP_ADAPTER *pAd, ReplyText &text, u32 band)
{
    const u32 errors = std::exchange(pAd->RxvFcsErr[band], 0), frames = std::exchange(pAd->RxvMdrdy[band], 0);
    text.add("MacMdrdyCount      = %u\n", frames);
    text.add("MacFCSErrCount     = %u\n", errors);
    text.add("MacFCSOKCount      = %u\n", frames > errors ? frames - errors : 0);
}

void report_and_reset_preamble_counts(VSMP_ADAPTER *pAd, ReplyText &text, u32 band)
{
    const u32 cck = QlAsicGetRxStat(pAd, band ? 23 : 6);
    const u32 ofdm = QlAsicGetRxStat(pAd, band ? 24 : 7), fcs = band ? 0 : QlAsicGetRxStat(pAd, 4);
    text.add("CCK_PD             = %u\n", std::exchange(pAd->CckPreambles[band], 0));
    text.add("CCK_SFD_Err        = %u\n", low_half(cck));
    text.add("CCK_SIG_Err        = %u\n", high_half(cck));
    if (!band)
        text.add("CCK_FCS_Err        = %u\n", low_half(fcs));
    text.add("OFDM_PD            = %u\n", std::exchange(pAd->OfdmPreambles[band], 0));
    text.add("OFDM_SIG_Err       = %u\n", high_half(ofdm));
    if (!band)
        text.add("OFDM_FCS_Err       = %u\n", high_half(fcs));
}

bool reset_rx_counters(VSMP_ADAPTER *pAd, ReplyText &text)
{
    if (!capable_net_admin())
        return false;
    text.add("Reset counter !!\n");
    for (u8 band = 0; band < band_count(pAd); band++)
        if (QlCmdSetPhyCounter(pAd, 0, band) != STATUS_OK)
            return false;
    for (u32 band = 0; band < HDEV_BAND_NUM; band++)
        pAd->RxvFcsErr[band] = pAd->RxvMdrdy[band] = pAd->CckPreambles[band] = pAd->OfdmPreambles[band] = 0;
    return true;
}

bool Show_Rx_Statistic(VSMP_ADAPTER *pAd, const char *value, IOCTL_REQ_DATA *req)
{
    ReplyText text(pAd, req);
    text.add("\n");
    if (is_zero(value))
        return reset_rx_counters(pAd, text) && text.send(req) == 0;
    for (u8 band = 0; band < band_count(pAd); band++)
        if (QlCmdSetPhyCounter(pAd, 1, band) != STATUS_OK)
            return false;
    text.add("\33[41m%s : \33[m\n", __func__);
    add_signal_levels(pAd, text);
    for (u32 band = 0; band < band_count(pAd); band++) {
        text.add(band ? "\33[41mFor Band1Index : \33[m\n" : "\33[41mFor Band0Index : \33[m \n");
        report_and_reset_frame_counts(pAd, text, band);
        report_and_reset_preamble_counts(pAd, text, band);
    }
    return text.send(req) == 0;
}

int VSMPIoctlRXStatistics(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    char text[32] = {}; // a single command: unlike the text of "set", it is not split at commas
    const u32 length = std::min<u32>(call.req->length, sizeof text - 1);
    if (length && !copy_from_user(text, call.req->pointer, length))
        return -T_EFAULT;
    LOG(LOG_CFG, LOG_TRACE, "%s(): Before check, this_char = %s\n", __func__, text);
    char *value = std::strchr(text, '=');
    if (value && value[1])
        *value++ = 0;
    else
        value = nullptr;
    LOG(LOG_CFG, LOG_TRACE, "%s(): After check, this_char = %s, value = %s\n", __func__, text, value ? value : "");
    if (strcasecmp(text, "stat") == 0)
        return Show_Rx_Statistic(pAd, value, call.req) ? 0 : -T_EINVAL;
    if (strcasecmp(text, "vector") == 0)
        return Set_Rx_Vector_Control(pAd, value) ? 0 : -T_EINVAL;
    LOG(LOG_CFG, LOG_TRACE, "IOCTL::(iwpriv) Command not Support [%s = %s]\n", text, value ? value : "");
    return -T_EINVAL;
}

constexpr IOCTL_CODE_ROW kCodes[] = {{CMD_VSPRIV_IOCTL_RX_STATISTICS, VSMPIoctlRXStatistics}};

} // namespace

const COMMAND_FILE rx_stat_cmds{.codes = kCodes};
