#include "ql_wifi/chip/ql5290_channel.h"

#include "ql_wifi/chip/ql5290_cal.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_channel.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/ate.h"

namespace {

constexpr u32 REG_PRIMARY_CHANNEL[HDEV_BAND_NUM] = {0x21230, 0x21330};
constexpr u8 BACKOFF_NONE = 0x3F;

// Offsets from the channel's power limit for each kind of beamformed frame, in units of 0.5 dB. The rows are for 2, 3
// and 4 transmit paths.
constexpr s8 kBackOffs[3][BF_BACKOFF_NUM] = {
    {6, 0, 6, -4, 2, 6, -6, 0, 3, 6},
    {9, 3, 9, 0, 6, 9, -3, 3, 7, 9},
    {12, 6, 12, 2, 8, 12, 0, 6, 9, 12},
};

void switch_channel_and_record_result(VSMP_ADAPTER *pAd, const CHANNEL_SWITCH_CFG &cfg)
{
    if (!pAd->chipOps.ChipSwitchChannel)
        LOG(LOG_HW, LOG_ERROR, "For this chip, no specified channel switch function!");
    else if (pAd->chipOps.ChipSwitchChannel(pAd, cfg) != STATUS_OK) {
        if (!cfg.bScan)
            pAd->TunedBands &= u8(~(1 << cfg.BandIdx));
        return;
    }
    reg_update(pAd, REG_PRIMARY_CHANNEL[cfg.BandIdx], 0xFF, cfg.ControlChannel);
    if (!cfg.bScan)
        pAd->TunedBands |= u8(1 << cfg.BandIdx);
}

} // namespace

void send_bf_backoff(VSMP_ADAPTER *pAd, const CHANNEL_SWITCH_CFG &cfg, u8 enable)
{
    const u8 is_5g = is_5g_channel(cfg);
    u8 bounds[3] = {}; // power limits for 4, 3 and 2 transmit paths; 0 if the back-off file has no row for the channel
    ql_FillBFBackoff(pAd, cfg.ControlChannel, is_5g, bounds);
    for (u32 i = 0; i < std::size(bounds); i++)
        LOG(LOG_FW, LOG_INFO, "%s: BfBoundTable[%d]: 0x%x ", "ql5290_switch_channel", i, bounds[i]);

    const u8 paths = tx_path_num_of_band(pAd, is_5g);
    pAd->BFBackOffMode = paths;

    u8 on[BF_BACKOFF_NUM], off[BF_BACKOFF_NUM];
    os_fill_mem(on, sizeof(on), BACKOFF_NONE);
    os_fill_mem(off, sizeof(off), BACKOFF_NONE);
    const bool wanted = enable && paths >= 2 && paths <= 4;
    if (wanted && bounds[4 - paths]) {
        for (u32 i = 0; i < BF_BACKOFF_NUM; i++)
            on[i] = u8(bounds[4 - paths] + kBackOffs[paths - 2][i]);
    }
    for (u32 i = 0; i < BF_BACKOFF_NUM; i++)
        LOG(LOG_FW, LOG_INFO, "aucTxPwrFccBfOnCase[%d]: 0x%x ", i, on[i]);
    ignore_failure(CmdTxBfTxPwrBackOff(pAd, cfg.BandIdx, on, off));
}

// Switches the channel. While the radio visits other channels for a scan, the BSSs of its band send no beacons: a
// visited channel may require a CAC.
void QlAsicSwitchChannel(VSMP_ADAPTER *pAd, CHANNEL_SWITCH_CFG cfg)
{
    cfg.BandIdx &= 1;
    // LastSwitch contains the last channel switch that the firmware accepted. If the firmware also accepts "cfg",
    // switch_channel_and_record_result() overwrites this record.
    const CHANNEL_SWITCH_CFG &last = pAd->LastSwitch[cfg.BandIdx];
    // Without the lock, two switches at once could leave the firmware and the MAC register on different channels, or
    // leave the beacons on during a scan.
    down(pAd->SwitchLock);
    // bss: an open BSS of the band if this switch begins or ends a scan, otherwise null
    WDEV *bss = cfg.bScan != last.bScan ? first_open_bss(pAd, cfg.BandIdx) : nullptr;
    if (bss && cfg.bScan)
        AsicDisableBcnSntReq(pAd, bss);
    // Waits until the queued requests have stopped the band's beacons. This is also needed without an open BSS: the
    // request that stops the beacons of a BSS that has just closed may still be queued. If the wait fails, the scan
    // begins nevertheless.
    if (cfg.bScan && !last.bScan)
        ignore_failure(HW_WAIT_FOR_REQUESTS(pAd));
    switch_channel_and_record_result(pAd, cfg);
    if (bss && !last.bScan)
        AsicEnableBcnSntReq(pAd, bss);
    up(pAd->SwitchLock);
}

Status ql5290_switch_channel(VSMP_ADAPTER *pAd, CHANNEL_SWITCH_CFG cfg)
{
    ql5290_apply_cal_data(pAd, cfg);

    // An 80+80 MHz channel with adjacent segments is a 160 MHz channel.
    const s32 apart = cfg.ControlChannel2 - cfg.CentralChannel;
    if (cfg.Bw == BW_8080 && (apart == 16 || apart == -16))
        cfg.Bw = BW_160;

    const Status status = send_with_one_retry([&] { return QlCmdChannelSwitch(pAd, cfg); });
    if (status != STATUS_OK) {
        LOG(LOG_HW, LOG_OFF, "%s(): the firmware did not switch to channel %d (centre %d), status %d", __func__,
            cfg.ControlChannel, cfg.CentralChannel, status);
        return status;
    }
    if (!cfg.bScan)
        ignore_failure(QlCmdSetTxRxPath(pAd, &cfg)); // the channel switch has already set the same paths
    pAd->TunedChannel[cfg.BandIdx % HDEV_BAND_NUM] = cfg.CentralChannel;

    if (!ate_running(pAd))
        send_bf_backoff(pAd, cfg, pAd->BfBackOffOn[cfg.BandIdx]);
    return STATUS_OK;
}
