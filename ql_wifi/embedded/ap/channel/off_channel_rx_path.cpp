#include "ql_wifi/embedded/ap/channel/off_channel_rx_path.h"

#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/wtbl.h"
#include "ql_wifi/mcu/cmd_channel.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/txbf/mu_cmds.h"

#include <algorithm>

enum : u8 { PATH_START = 6, PATH_NEXT = 7, PATH_STOP = 8 }; // values of RX_PATH_RECORD::reason
static constexpr u8 NOTIFY_AWAY = 0x4F, FIRST_RX_PATHS = 0x3, SECOND_RX_PATHS = 0xC;

Status send_rx_path_command(VSMP_ADAPTER *pAd, const RX_PATH_RECORD &path)
{
    const auto word = [](u8 a, u8 b, u8 c, u8 d) { return u32(a) | u32(b) << 8 | u32(c) << 16 | u32(d) << 24; };
    return QlCmdBgndScan(pAd, word(path.control_channel, path.central_channel, path.bw, path.tx_streams),
                         word(path.rx_path, path.reason, path.band, path.reserved));
}

static Status log_and_send_rx_path(VSMP_ADAPTER *pAd, const RX_PATH_LOG_LINES &lines, const RX_PATH_RECORD &path)
{
    LOG(LOG_SEC, LOG_TRACE, lines.record, lines.who, path.band, path.bw, path.control_channel, path.central_channel,
        path.reason, path.rx_path);
    return send_rx_path_command(pAd, path);
}

static void set_mu_mimo_enabled_if_configured(VSMP_ADAPTER *pAd, bool on)
{
    const u32 configured = pAd->CommonCfg.MUTxRxEnable;
    char value[] = {on ? '1' : '0', 0};
    if (!on || configured == 1 || configured == 3)
        SetMuEnableProc(pAd, value);
}

static RX_PATH_RECORD make_off_channel_rx_path(const BGND_SCAN_CTRL &scan, u8 channel, u8 centre, u8 reason)
{
    return {.control_channel = channel,
            .central_channel = centre,
            .bw = scan.ScanBW,
            .tx_streams = 2,
            .rx_path = SECOND_RX_PATHS,
            .reason = reason,
            .band = 1};
}

static RX_PATH_RECORD make_operating_rx_path(const CHANNEL_SWITCH_CFG &operating, u8 tx_streams, u8 rx_path, u8 reason)
{
    return {.control_channel = operating.ControlChannel,
            .central_channel = operating.CentralChannel,
            .bw = operating.Bw,
            .tx_streams = tx_streams,
            .rx_path = rx_path,
            .reason = reason};
}

bool can_receive_off_channel(const VSMP_ADAPTER *pAd)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const u32 rx_antennas = pAd->Antenna & 0xF;
    return rx_antennas > 2 && !cfg.dbdc_mode && cfg.vht_bw != VHT_BW_160M && cfg.vht_bw != VHT_BW_80P80M;
}

bool may_move_rx_path(VSMP_ADAPTER *pAd) { return !ate_running(pAd) && !IsHcAllSupportedBandsRadioOff(pAd); }

Status move_rx_path_off_channel(VSMP_ADAPTER *pAd, u8 channel, u8 centre, const RX_PATH_LOG_LINES &lines)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    LOG(LOG_SEC, LOG_TRACE, lines.notice, NOTIFY_AWAY, 1);
    scan.IsRxPathAway = TRUE;
    // This command only notifies the firmware: the receive path moves even if the command fails.
    ignore_failure(QlCmdBgndScanNotify(pAd, 1u << 8 | NOTIFY_AWAY));
    BfSwitch(pAd, FALSE);
    set_mu_mimo_enabled_if_configured(pAd, false);
    Status status = log_and_send_rx_path(pAd, lines, make_off_channel_rx_path(scan, channel, centre, PATH_START));
    if (status == STATUS_OK)
        status =
            log_and_send_rx_path(pAd, lines, make_operating_rx_path(pAd->Operating[0], 2, FIRST_RX_PATHS, PATH_START));
    if (status != STATUS_OK)
        restore_rx_path(pAd, lines.who);
    return status;
}

Status move_rx_path_to_next_channel(VSMP_ADAPTER *pAd, u8 channel, u8 centre, const RX_PATH_LOG_LINES &lines)
{
    return log_and_send_rx_path(pAd, lines, make_off_channel_rx_path(pAd->BgndScanCtrl, channel, centre, PATH_NEXT));
}

static u8 full_rx_path_mask(const CHANNEL_SWITCH_CFG &operating)
{
    constexpr u8 max_streams = 4;
    if (operating.RxStream > max_streams)
        LOG(LOG_SEC, LOG_ERROR, "%s():illegal RxStreamNums(%d) \n", "BackgroundScanNextChannel", operating.RxStream);
    return u8((1u << std::min(operating.RxStream, max_streams)) - 1);
}

void restore_rx_path(VSMP_ADAPTER *pAd, const char *who)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    if (!scan.IsRxPathAway)
        return;
    scan.IsRxPathAway = FALSE;
    const RX_PATH_LOG_LINES lines{
        .who = who,
        .record = "%s Stop Scan Bandidx=%d, BW=%d, CtrlCh=%d, CenCh=%d, Reason=%d, RxPath=%d\n",
    };
    const CHANNEL_SWITCH_CFG &radio = pAd->Operating[0];
    const u8 notice = u8(radio.TxStream * 32 + 15);
    const RX_PATH_RECORD back = make_operating_rx_path(radio, radio.TxStream, full_rx_path_mask(radio), PATH_STOP);
    // Sends the command a second time if the firmware refuses it. Without this command, the band would keep only half
    // of its antennas.
    if (log_and_send_rx_path(pAd, lines, back) != STATUS_OK)
        ignore_failure(send_rx_path_command(pAd, back));
    LOG(LOG_SEC, LOG_TRACE, "Background scan Notify NotifyFunc=%x, Status=%d\n", notice, 0);
    ignore_failure(QlCmdBgndScanNotify(pAd, notice)); // only a notice: the command above moves the receive path back
    BfSwitch(pAd, TRUE);
    set_mu_mimo_enabled_if_configured(pAd, true);
}

// --- beamforming ----------------------------------------------------------------------------------------------------
enum : u8 { BF_NONE = 0, BF_IMPLICIT = 1, BF_EXPLICIT = 2 };

static u8 active_beamforming_mode(VSMP_ADAPTER *pAd, u8 wcid)
{
    constexpr u32 third_word = 8, implicit = 1u << 25, explicit_ = 1u << 26;
    WTBL_ENTRY entry;
    if (!ql_wtbl_get_entry234(pAd, wcid, &entry))
        return BF_NONE;
    const u32 word = reg_read(pAd, entry.wtbl_addr + third_word);
    return word & explicit_ ? BF_EXPLICIT : word & implicit ? BF_IMPLICIT : BF_NONE;
}

// If "on" is FALSE, ends the beamforming of all stations, and stores their modes in BfState. Otherwise, restores these
// modes. When a station joins during a CAC for zero wait, the function is called with FALSE again. It then keeps the
// modes that are already stored.
void BfSwitch(VSMP_ADAPTER *pAd, u8 on)
{
    for (u8 wcid = 1; wcid < MAX_LEN_OF_MAC_TABLE; wcid++) {
        u8 &mark = pAd->BgndScanCtrl.BfState[wcid];
        const bool in_use = pAd->MacTab.Content[wcid].EntryType != ENTRY_TYPE_FREE;
        if (!in_use) {
            mark = BF_NONE;
        } else if (on && mark) {
            LOG(LOG_SEC, LOG_TRACE, mark == BF_IMPLICIT ? "%s():Enable wcid %d iBF!\n" : "%s():Enable wcid %d eBF!\n",
                __func__, wcid);
            if (CmdTxBfTxApplyCtrl(pAd, wcid, mark == BF_EXPLICIT, mark == BF_IMPLICIT, FALSE, FALSE) == STATUS_OK)
                mark = BF_NONE; // if the firmware refuses, the next call with "on" tries again
        } else if (const u8 now = on ? u8(BF_NONE) : active_beamforming_mode(pAd, wcid)) {
            mark = now;
            LOG(LOG_SEC, LOG_TRACE, "%s():Disable wcid %d BF!\n", __func__, wcid);
            // If the firmware refuses, frames to the station are still beamformed, although antennas are missing.
            ignore_failure(CmdTxBfTxApplyCtrl(pAd, wcid, FALSE, FALSE, FALSE, FALSE));
        }
    }
}
