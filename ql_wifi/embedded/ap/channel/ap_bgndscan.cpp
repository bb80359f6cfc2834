#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"

#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/channel/off_channel_rx_path.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

static u32 &bgnd_scan_state(VSMP_ADAPTER *pAd) { return pAd->Mlme.BgndScanMachine.CurrState; }

bool post_bgnd_scan_message(VSMP_ADAPTER *pAd, u32 message, u32 type)
{
    const bool queued = MlmeEnqueue(pAd, BGND_SCAN_STATE_MACHINE, message, 0, nullptr, type);
    MlmeWakeUp(pAd);
    return queued;
}

// --- channels to scan -----------------------------------------------------------------------------------------------
static void select_scan_channel(BGND_SCAN_CTRL &scan, u32 idx)
{
    scan.ChannelIdx = u8(idx);
    scan.ScanChannel = scan.ScanCh[idx].PrimCh;
    scan.ScanCentChannel = scan.ScanCh[idx].CentCh;
}

// Selects the first channel to scan. The last channel of the list is never selected here.
static void FirstBgndScanChannel(VSMP_ADAPTER *pAd)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    BuildBgndScanChList(pAd);
    scan.ScanChannel = scan.ScanCentChannel = scan.FirstChannel = 0;
    for (u32 i = 0; i + 1 < scan.ChannelListNum && !scan.ScanChannel; i++)
        if (!scan.ScanCh[i].Skip)
            select_scan_channel(scan, i);
    scan.FirstChannel = scan.ScanChannel;
}

static void NextBgndScanChannel(BGND_SCAN_CTRL &scan)
{
    scan.ScanChannel = scan.ScanCentChannel = 0;
    for (u32 i = scan.ChannelIdx + 1u; i < scan.ChannelListNum && !scan.ScanChannel; i++)
        if (!scan.ScanCh[i].Skip)
            select_scan_channel(scan, i);
}

// --- busy time of a channel -----------------------------------------------------------------------------------------
struct SCAN_COUNTER {
    u32 address;
    u32 BGND_SCAN_CHANNEL::*field;
};
static constexpr SCAN_COUNTER kCounters[] = {
    {0x820FD248, &BGND_SCAN_CHANNEL::PCCA_TIME},  {0x820FD24C, &BGND_SCAN_CHANNEL::SCCA_TIME},
    {0x820FD250, &BGND_SCAN_CHANNEL::EDCCA_TIME}, {0x820FD094, &BGND_SCAN_CHANNEL::Band0TxTime},
    {0x820FD258, &BGND_SCAN_CHANNEL::Mdrdy},
};

// Reads the busy times of a channel. Reading also resets the counters, so each value covers the time since the last
// reading. With a null "channel", the counters are only reset.
static void read_and_reset_busy_counters(VSMP_ADAPTER *pAd, BGND_SCAN_CHANNEL *channel)
{
    REG_ACCESS list[std::size(kCounters)]{};
    for (u32 i = 0; i < std::size(list); i++)
        list[i].Address = kCounters[i].address;
    if (QlCmdMultipleMacRegAccessRead(pAd, list, std::size(list)) != STATUS_OK || !channel)
        return;
    for (u32 i = 0; i < std::size(list); i++)
        channel->*kCounters[i].field = list[i].Value;
}

// --- the scan -------------------------------------------------------------------------------------------------------
static void finish_scan_and_request_switch(VSMP_ADAPTER *pAd)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    restore_rx_path(pAd, "BackgroundScanNextChannel");
    LOG(LOG_SEC, LOG_TRACE, "Dump Channel Info \n");
    GenerateGroupChannelList(pAd);
    scan.BestChannel = BgndSelectBestChannel(pAd);
    LOG(LOG_SEC, LOG_TRACE, "Best Channel=%d, IsSwitchChannel=%d Noisy=%d\n", scan.BestChannel, scan.IsSwitchChannel,
        scan.Noisy);
    bgnd_scan_state(pAd) = BGND_SCAN_STATE_IDLE;
    const u8 own = pAd->Operating[0].ControlChannel;
    const bool is_better = scan.BestChannel && scan.BestChannel != own;
    if (is_better && scan.IsSwitchChannel == 1 && !must_keep_link_channel(pAd, HcGetBandByChannel(pAd, own)))
        post_bgnd_scan_message(pAd, BGND_SCAN_MSG_SWITCH_CHANNEL);
    scan.ScanType = scan.IsSwitchChannel = 0;
    greenap_resume(pAd, &pAd->GreenAp, GREENAP_REASON_BGND_SCAN);
}

static void BackgroundScanNextChannel(VSMP_ADAPTER *pAd, u8 type)
{
    constexpr RX_PATH_LOG_LINES away{"BackgroundScanNextChannel", "Background scan Notify NotifyFunc=%x, Status=%d \n",
                                     "%s Start Scan Bandidx=%d,\tBW=%d, CtrlCh=%d, CenCh=%d, Reason=%d, RxPath=%d\n"};
    constexpr RX_PATH_LOG_LINES on{"BackgroundScanNextChannel", nullptr,
                                   "%s Running Scan Bandidx=%d,\tBW=%d, CtrlCh=%d, CenCh=%d, Reason=%d, RxPath=%d\n"};
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    LOG(LOG_SEC, LOG_TRACE, "%s Scan Channel=%d===============>\n", __func__, scan.ScanChannel);
    if (!scan.ScanChannel) {
        finish_scan_and_request_switch(pAd);
        return;
    }
    const bool leaves = type == BGND_SCAN_PARTIAL || scan.ScanChannel == scan.FirstChannel;
    const auto go = leaves ? move_rx_path_off_channel : move_rx_path_to_next_channel;
    // If the firmware refuses, the scan ends with the channels that were measured so far.
    if (go(pAd, scan.ScanChannel, scan.ScanCentChannel, leaves ? away : on) != STATUS_OK) {
        finish_scan_and_request_switch(pAd);
        return;
    }
    bgnd_scan_state(pAd) = BGND_SCAN_STATE_RUNNING;
    read_and_reset_busy_counters(pAd, nullptr);
    VSMPSetTimer(&scan.DwellTimer, scan.ScanDuration);
}

static void prepare_bgnd_scan(VSMP_ADAPTER *pAd)
{
    FirstBgndScanChannel(pAd);
    greenap_suspend(pAd, &pAd->GreenAp, GREENAP_REASON_BGND_SCAN);
}

static void BackgroundScanStartAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const RxPathLock guard(scan);
    LOG(LOG_SEC, LOG_TRACE, "%s ===> ScanType=%d\n", __func__, elem->Priv);
    // No scan begins while a normal scan or a factory test uses the radio, or while the radio is off.
    if (ScanRunning(pAd) || !may_move_rx_path(pAd)) {
        scan.ScanType = BGND_SCAN_NONE;
        return;
    }
    scan.IsSwitchChannel = elem->Priv == BGND_SCAN_AND_SWITCH;
    scan.ScanType = BGND_SCAN_FULL;
    prepare_bgnd_scan(pAd);
    BackgroundScanNextChannel(pAd, scan.ScanType);
}

static void BackgroundScanPartialAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const RxPathLock guard(scan);
    LOG(LOG_SEC, LOG_TRACE, "%s =====ScanType=%d===>\n", __func__, elem->Priv);
    if (ScanRunning(pAd) || !may_move_rx_path(pAd))
        return;
    if (!scan.ScanChannel) {
        LOG(LOG_SEC, LOG_TRACE, "%s First time===========>\n", __func__);
        prepare_bgnd_scan(pAd);
    }
    BackgroundScanNextChannel(pAd, u8(elem->Priv));
}

static void BackgroundScanTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    LOG(LOG_SEC, LOG_TRACE, "%s channel index=%d====ScanTyep=%d ==========>\n", __func__, scan.ChannelIdx,
        scan.ScanType);
    const RxPathLock guard(scan);
    if (!scan.IsRxPathAway) // another thread has ended the scan
        return;
    if (ScanRunning(pAd)) {
        VSMPSetTimer(&scan.DwellTimer, scan.ScanDuration);
        return;
    }
    BGND_SCAN_CHANNEL &channel = scan.ScanCh[scan.ChannelIdx];
    read_and_reset_busy_counters(pAd, &channel);
    LOG(LOG_SEC, LOG_TRACE,
        "ChannelIdx [%d].PCCA_TIME=%x, SCCA_TIEM=%x, EDCCA_TIME=%x, Band0TxTime=%x Mdrdy=%x ===============>\n",
        scan.ChannelIdx, channel.PCCA_TIME, channel.SCCA_TIME, channel.EDCCA_TIME, channel.Band0TxTime, channel.Mdrdy);
    NextBgndScanChannel(scan);
    if (!scan.ScanChannel || scan.ScanType == BGND_SCAN_FULL) {
        BackgroundScanNextChannel(pAd, scan.ScanType);
        return;
    }
    restore_rx_path(pAd, __func__);
    post_bgnd_scan_message(pAd, BGND_SCAN_MSG_WAIT_RUNNING);
}

static void BackgroundScanWaitAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    LOG(LOG_SEC, LOG_TRACE, "%s ===============>\n", __func__);
    bgnd_scan_state(pAd) = BGND_SCAN_STATE_PARTIAL;
}

static void BackgroundScanCancelAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const RxPathLock guard(scan);
    LOG(LOG_SEC, LOG_TRACE, "%s ===============>\n", __func__);
    VSMPCancelTimer(&scan.DwellTimer, nullptr);
    restore_rx_path(pAd, __func__);
    bgnd_scan_state(pAd) = BGND_SCAN_STATE_IDLE;
    scan.ScanChannel = scan.ScanType = scan.IsSwitchChannel = 0;
    greenap_resume(pAd, &pAd->GreenAp, GREENAP_REASON_BGND_SCAN);
}

// Queues the channel switch for the command thread. The switch has to wait until the BSSs have stopped, which the
// management task must not do.
static void BackgroundSwitchChannelAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    bgnd_scan_state(pAd) = BGND_SCAN_STATE_SWITCH_CHANNEL;
    LOG(LOG_ANY, LOG_OFF, "Switch to channel to %d \n", pAd->BgndScanCtrl.BestChannel);
    // If the switch can't be queued, the band keeps its channel until the next scan.
    ignore_failure(queue_channel_switch(pAd, &pAd->ApCfg.MBSSID[0].wdev, pAd->BgndScanCtrl.BestChannel));
    bgnd_scan_state(pAd) = BGND_SCAN_STATE_IDLE;
}

// --- requests -------------------------------------------------------------------------------------------------------
void BackgroundScanStart(VSMP_ADAPTER *pAd, u32 type)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    scan.GroupNum = 0;
    LOG(LOG_SEC, LOG_TRACE, "%s BgndscanType=%d ===============>\n", __func__, type);
    if (type > BGND_SCAN_AND_SWITCH)
        type = BGND_SCAN_NONE;
    // The state machine is also busy during a CAC for zero wait.
    const bool busy = scan.ScanType || bgnd_scan_state(pAd) != BGND_SCAN_STATE_IDLE;
    if (type != BGND_SCAN_NONE && busy) {
        LOG(LOG_SEC, LOG_TRACE, "%s Ap Background scan is running ===============>\n", __func__);
        return;
    }
    scan.PartialCounter = type == BGND_SCAN_PARTIAL ? 10 : 0;
    if (type == BGND_SCAN_NONE) {
        post_bgnd_scan_message(pAd, BGND_SCAN_MSG_CANCEL);
        return;
    }
    scan.ScanType = u8(type);
    if (!post_bgnd_scan_message(pAd, type == BGND_SCAN_PARTIAL ? BGND_SCAN_MSG_WAIT : BGND_SCAN_MSG_START, type))
        scan.ScanType = BGND_SCAN_NONE; // otherwise the scan would count as running forever
}

Status BackgroundScanTest(VSMP_ADAPTER *pAd, u32 channel_word, u32 path_word)
{
    RX_PATH_RECORD path;
    const u32 words[] = {channel_word, path_word};
    os_move_mem(&path, words, sizeof path);
    return send_rx_path_command(pAd, path);
}

static void BackgroundScanTimeout(void *, void *context, void *, void *)
{
    VSMP_ADAPTER *pAd = static_cast<VSMP_ADAPTER *>(context);
    LOG(LOG_SEC, LOG_TRACE, "%s ===> ScanType=%d\n", __func__, pAd->BgndScanCtrl.ScanType);
    post_bgnd_scan_message(pAd, BGND_SCAN_MSG_TIMEOUT, pAd->BgndScanCtrl.ScanType);
}

// --- once a second --------------------------------------------------------------------------------------------------
// Measures how much of the idle time has strong noise, in percent. The last two counters of the histogram contain the
// time with a strong signal that is no frame.
static void measure_noise(VSMP_ADAPTER *pAd)
{
    constexpr u32 first = 0x12250, count = 11, control = 0x12230, restart = 0x20000000;
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    u64 total = 0, loud = 0;
    for (u32 i = 0; i < count; i++) {
        const u32 time = reg_read(pAd, first + 4 * i);
        total += time;
        loud += i + 2 >= count ? time : 0;
    }
    scan.Noisy = total ? u8(div64_u64(loud * 100, total)) : u8(0);
    scan.IPIIdleTime = u32(total);
    reg_update(pAd, control, restart, restart);
}

static void start_scan_for_better_channel(VSMP_ADAPTER *pAd)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const u32 state = bgnd_scan_state(pAd);
    if (state == BGND_SCAN_STATE_PARTIAL) {
        scan.PartialCounter = 0;
        post_bgnd_scan_message(pAd, BGND_SCAN_MSG_CANCEL);
    } else if (state != BGND_SCAN_STATE_IDLE) {
        return;
    }
    scan.ScanType = BGND_SCAN_FULL;
    if (!post_bgnd_scan_message(pAd, BGND_SCAN_MSG_START, BGND_SCAN_AND_SWITCH))
        scan.ScanType = BGND_SCAN_NONE;
}

static void start_partial_scan_if_due(VSMP_ADAPTER *pAd)
{
    constexpr u32 quiet_us = 100000;
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const MIB_SECOND_BUCKET &second = pAd->OneSecMibBucket;
    if (++scan.PartialCounter < scan.PartialScanInterval || second.MyTxAirtime[0] + second.MyRxAirtime[0] >= quiet_us)
        return;
    scan.PartialCounter = 0;
    post_bgnd_scan_message(pAd, BGND_SCAN_MSG_START, BGND_SCAN_PARTIAL);
}

void ChannelQualityDetection(VSMP_ADAPTER *pAd)
{
    const BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    measure_noise(pAd);
    if (bgnd_scan_state(pAd) == BGND_SCAN_STATE_RUNNING)
        return;
    if (scan.DriverTriggerSupport && scan.Noisy > scan.NoisyThreshold && scan.IPIIdleTime > scan.IPIIdleThreshold)
        start_scan_for_better_channel(pAd);
    else if (bgnd_scan_state(pAd) == BGND_SCAN_STATE_PARTIAL)
        start_partial_scan_if_due(pAd);
}

// --- state machine --------------------------------------------------------------------------------------------------
static constexpr StateMachineRow kRows[] = {
    {BGND_SCAN_STATE_IDLE, BGND_SCAN_MSG_START, BackgroundScanStartAction},
    {BGND_SCAN_STATE_IDLE, BGND_SCAN_MSG_WAIT, BackgroundScanWaitAction},
    {BGND_SCAN_STATE_IDLE, BGND_SCAN_MSG_SWITCH_CHANNEL, BackgroundSwitchChannelAction},
    {BGND_SCAN_STATE_IDLE, BGND_SCAN_MSG_ZERO_WAIT_START, DfsZeroWaitStartAction},
    {BGND_SCAN_STATE_RUNNING, BGND_SCAN_MSG_TIMEOUT, BackgroundScanTimeoutAction},
    {BGND_SCAN_STATE_RUNNING, BGND_SCAN_MSG_CANCEL, BackgroundScanCancelAction},
    {BGND_SCAN_STATE_RUNNING, BGND_SCAN_MSG_WAIT_RUNNING, BackgroundScanWaitAction},
    {BGND_SCAN_STATE_PARTIAL, BGND_SCAN_MSG_START, BackgroundScanPartialAction},
    {BGND_SCAN_STATE_PARTIAL, BGND_SCAN_MSG_CANCEL, BackgroundScanCancelAction},
    // A second request during the CAC, for example because another interface has started: the CAC begins again.
    {BGND_SCAN_STATE_ZERO_WAIT, BGND_SCAN_MSG_ZERO_WAIT_START, DfsZeroWaitStartAction},
    {BGND_SCAN_STATE_ZERO_WAIT, BGND_SCAN_MSG_ZERO_WAIT_STOP, DfsZeroWaitStopAction},
};

static void BackgroundScanStateMachineInit(VSMP_ADAPTER *pAd)
{
    init_state_machine(&pAd->Mlme.BgndScanMachine, pAd->BgndScanCtrl.Func, BGND_SCAN_STATE_NUM, BGND_SCAN_MSG_NUM,
                       kRows, BGND_SCAN_STATE_IDLE);
}

static void write_measurement_registers(VSMP_ADAPTER *pAd)
{
    constexpr struct {
        u32 offset, value;
    } rows[] = {{0x24A00, 0x7EF3FFFF}, {0x24A08, 0x0000FFFF}, {0x10818, 0}};
    for (const auto &row : rows)
        reg_write(pAd, row.offset, row.value);
}

void BackgroundScanInit(VSMP_ADAPTER *pAd)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    LOG(LOG_SEC, LOG_TRACE, "%s ===============>\n", __func__);
    scan.BgndScanSupport = can_receive_off_channel(pAd);
    scan.ScanDuration = 200;
    scan.BgnCacTime = 63000;
    semaphore_init(scan.RxPathSemaphore, 1);
    // An empty state machine ignores all messages.
    os_zero_mem(&pAd->Mlme.BgndScanMachine, sizeof pAd->Mlme.BgndScanMachine);
    if (!scan.BgndScanSupport) {
        LOG(LOG_SEC, LOG_TRACE, "Background scan doesn't support in current settings....\n");
        return;
    }
    BackgroundScanStateMachineInit(pAd);
    BuildBgndScanChList(pAd);
    LOG(LOG_SEC, LOG_TRACE, "IsABand=%d, ScanBW=%d \n", scan.IsABand, scan.ScanBW);
    VSMPInitTimer(pAd, &scan.DwellTimer, vsmp_timer_callback<BackgroundScanTimeout>, pAd, FALSE);
    VSMPInitTimer(pAd, &scan.ZeroWaitTimer, vsmp_timer_callback<DfsZeroWaitTimeout>, pAd, FALSE);
    write_measurement_registers(pAd);
    scan.PartialScanInterval = 10;
    scan.NoisyThreshold = 85;
    scan.BusyTimeThreshold = 600000;
    scan.IPIIdleThreshold = 80000;
    scan.DriverTriggerSupport = FALSE;
    LOG(LOG_SEC, LOG_TRACE, "%s <===============\n", __func__);
}

void BackgroundScanDeInit(VSMP_ADAPTER *pAd)
{
    VSMPReleaseTimer(&pAd->BgndScanCtrl.DwellTimer, nullptr);
    VSMPReleaseTimer(&pAd->BgndScanCtrl.ZeroWaitTimer, nullptr);
}
