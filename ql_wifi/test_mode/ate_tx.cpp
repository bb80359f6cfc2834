#include "ql_wifi/test_mode/ate_tx.h"

#include "ql_wifi/embedded/common/power/radio_power.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/tasks/task_queue.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_frame.h"
#include "ql_wifi/test_mode/ate_radio.h"

#include <algorithm>

// Test frames with a given duration (PktTxTime) leave this many queue elements free for other frames.
static constexpr u32 RESERVED_TX_NODES = 200;
// At most this many test frames with a given duration (PktTxTime) are queued before their burst starts.
static constexpr u32 MAX_BURST_FRAMES = 4000;
// QL_ATEStartTxSKB() queues at most this many test frames before their burst starts.
static constexpr u32 MAX_QUEUED_FRAMES = 2000;
static constexpr u8 HT_DUPLICATE_MCS = 32; // HT MCS that sends the same data on both halves of a 40 MHz channel

// --- conditions of a start -----------------------------------------------------------------------------------------
// Returns the reason why the start is refused, or null if it is allowed.
static const char *start_refusal_reason(VSMP_ADAPTER *pAd, s32 band_idx, ATE_START what)
{
    constexpr u32 carriers = ATE_MODE_BIT_TXCONT | ATE_MODE_BIT_TXCARR | ATE_MODE_BIT_TXCARS;
    const ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    const WDEV *wdev = band ? ate_wdev_of_band(pAd, u8(band_idx)) : nullptr;
    if (!wdev)
        return "no interface runs there";
    if (pAd->LowPower || HcIsRadioOff(pAd, wdev))
        return "its radio is off";
    if (what >= ATE_START_CARRIER && (band->TxPending || band->Mode & ATE_MODE_BIT_MPS))
        return "frames are still to leave";
    if (what >= ATE_START_FRAMES && (band->ToneRuns || band->Mode & carriers))
        return "a carrier is there";
    return nullptr;
}

Status ate_check_start_allowed(VSMP_ADAPTER *pAd, s32 band, ATE_START what)
{
    const char *why = start_refusal_reason(pAd, band, what);
    if (!why)
        return STATUS_OK;
    LOG(LOG_BF, LOG_ERROR, "%s(): nothing starts on band %d: %s\n", __func__, band, why);
    return STATUS_FAIL;
}

bool ate_mcs32_lacks_40mhz(const ATE_BAND_INFO &band, u8 mcs)
{
    return mcs == HT_DUPLICATE_MCS && band.PerPktBW != BW_40 && band.BW != BW_40;
}

// --- a single test frame -------------------------------------------------------------------------------------------
void free_test_packet(VSMP_ADAPTER *pAd, ATE_BAND_INFO *band)
{
    VSMPFreeNdisPacket(pAd, band->TestPkt);
    band->TestPkt = nullptr;
    band->PktReady = 0;
}

// Builds TestPkt from TestBuf. The previous packet is freed and not changed: copies of it may still be queued, and
// these copies share its data.
static Status make_test_packet(VSMP_ADAPTER *pAd, ATE_BAND_INFO *band)
{
    const u32 length = band->FrameLen, total = length + pAd->chipCap.tx_hw_hdr_len;
    free_test_packet(pAd, band);
    LOG(LOG_BF, LOG_TRACE, "%s():Alloc pkt, txlen=%d, tx_hw_hdr_len=%d, total=%d\n", "QL_ATETxPkt", length,
        pAd->chipCap.tx_hw_hdr_len, total);
    if (const Status status = VSMPAllocateNdisPacket(pAd, &band->TestPkt, band->TestBuf, total, nullptr, 0);
        status != STATUS_OK) {
        LOG(LOG_BF, LOG_ERROR, "%s(): AllocateNdisPacket fail\n", "QL_ATETxPkt");
        return status;
    }
    band->PktReady = 1;
    return STATUS_OK;
}

Status QL_ATETxPkt(VSMP_ADAPTER *pAd, u8 band_idx)
{
    ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    if (!band || !band->TestBuf || !band->FrameLen) {
        LOG(LOG_BF, LOG_ERROR, "%s(): invalid pate_pkt(%p)\n", __func__, band ? band->TestBuf : nullptr);
        return STATUS_FAIL;
    }
    LOG(LOG_BF, LOG_LOUD, "%s(): band_idx:%u, TxCnt:%u, TxDone:%u, pate_pkt:%p, Ring Idx:%u\n", __func__, band_idx,
        band->TxCount, band->TxDoneCount, band->TestBuf, band->QueIdx);
    if (!band->PktReady)
        if (const Status status = make_test_packet(pAd, band); status != STATUS_OK)
            return status;

    BhOff guard;
    if (!pAd->FPTxElementFreeNum)
        return STATUS_NO_RESOURCE;
    NDIS_PACKET *copy = DuplicatePacket(pAd->net_dev, band->TestPkt);
    if (!copy) {
        LOG(LOG_BF, LOG_ERROR, "%s(): clone pakcet fail\n", __func__);
        return STATUS_NO_RESOURCE;
    }
    packet_control_block(copy) = {.wcid = band->FrameWcid, .wdev_idx = band->wdev_idx, .kind = PKT_KIND_TEST};
    LOG(LOG_BF, LOG_LOUD, "%s():: allocate pkt, wdev_idx=%d, q_idx:%x, pkt_va:%p, VA:%p, Len:%u\n", __func__,
        band->wdev_idx, band->QueIdx, copy, copy->data, copy->len);
    VsmpPCIMgmtKickOut(pAd, u8(band->QueIdx), copy, copy->data);
    band->TxedCount++;
    return STATUS_OK;
}

// --- the TX thread -------------------------------------------------------------------------------------------------
static void wake_ate_tx_thread(VSMP_ADAPTER *pAd, u32 band)
{
    ATE_TX_THREAD &thread = pAd->ATECtrl.TxThread;
    {
        BhOff guard;
        thread.ServiceBits |= u8(1 << band);
    }
    VsmpOsTaskWakeUp(&thread.Task);
}

static bool consume_tx_request(VSMP_ADAPTER *pAd, u32 band)
{
    BhOff guard;
    u8 &bits = pAd->ATECtrl.TxThread.ServiceBits;
    const bool wanted = bits >> band & 1;
    bits &= u8(~(1 << band));
    return wanted;
}

// Frees sent descriptors if the ring is full. Returns false if there is still no room for another frame.
static bool ensure_tx_ring_space(VSMP_ADAPTER *pAd, const ATE_BAND_INFO &band, u32 ring)
{
    if (!count_free_tx_slots(pAd, ring))
        VSMPFreeTXDUponTxDmaDone(pAd, ring, ring);
    if (!count_free_tx_slots(pAd, ring))
        return false;
    return !band.PktTxTime ||
           (pAd->FPTxElementFreeNum > RESERVED_TX_NODES && is_tx_token_list_ready(pAd->PktTokenCtrl) &&
            pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum);
}

// Queues test frames until the band has queued TxCount frames, or until there is no room. Also stops after DequeueCount
// frames, unless the chip aggregates the frames to A-MPDUs. The TX thread calls this function again when the chip
// returns a test frame.
static Status QL_ATETxHandler(VSMP_ADAPTER *pAd, u8 band_idx)
{
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    const WDEV *wdev = ate_wdev_of_band(pAd, band_idx);
    if (!wdev)
        return STATUS_OK;
    const u32 ring = HcGetTxRingIdx(pAd, wdev);
    const bool burst = band.PktTxTime && band.NeedAmpdu;
    BhOff guard;
    u32 passes = pAd->ATECtrl.TxThread.DequeueCount;
    while (passes && band.TxPending && band.TxedCount < band.TxCount && ensure_tx_ring_space(pAd, band, ring)) {
        if (const Status status = QL_ATETxPkt(pAd, band_idx); status != STATUS_OK)
            return status;
        passes -= !burst;
    }
    if (band.TxedCount >= band.TxCount && !(band.Mode & ATE_MODE_BIT_MPS))
        band.TxPending = FALSE;
    if (!passes)
        LOG(LOG_BF, LOG_LOUD, "%s():: Dequeue %d finish, multi_user:%d\n", __func__, pAd->ATECtrl.TxThread.DequeueCount,
            pAd->ATECtrl.TxThread.ServiceBits);
    LOG(LOG_BF, LOG_LOUD, "%s():: band_idx:%u, tx_cnt:%u, txed_cnt:%u, deque:%d, multi_user:%u, free:%lu\n", __func__,
        band_idx, band.TxCount, band.TxedCount, passes, pAd->ATECtrl.TxThread.ServiceBits,
        count_free_tx_slots(pAd, ring));
    return STATUS_OK;
}

static void send_pending_frames(VSMP_ADAPTER *pAd)
{
    constexpr u32 tick_ms = 1000 / OS_HZ;
    for (u8 band = 0; band < HDEV_BAND_NUM; band++) {
        if (!consume_tx_request(pAd, band))
            continue;
        if (QL_ATETxHandler(pAd, band) != STATUS_OK) { // no memory, or the queue is full: tries again one tick later
            msleep(tick_ms);
            wake_ate_tx_thread(pAd, band);
        }
        QL_ATEMPSRunStatCheck(pAd, band);
    }
}

static int TestMode_TxThread(void *argument)
{
    auto *task = static_cast<VSMP_OS_TASK *>(argument);
    VSMP_ADAPTER *pAd = task->owner;
    LOG(LOG_BF, LOG_TRACE, "%s::Init thread %u for band %u\n", __func__, pAd->ATECtrl.TxThread.Index, 0);
    complete(pAd->ATECtrl.CmdDone);
    s32 status;
    while (VsmpOSTaskWait(pAd, task, &status)) {
        send_pending_frames(pAd);
        yield(); // lets other threads run: this thread always has work if the chip returns each frame at once
    }
    VsmpOSTaskNotifyToExit(task);
    LOG(LOG_BF, LOG_TRACE, "%s leave\n", __func__);
    return 0;
}

Status start_ate_tx_thread(VSMP_ADAPTER *pAd)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    stop_ate_tx_thread(pAd);
    ate.TxThread.ServiceBits = 0;
    ate.TxThread.DequeueCount = 1;
    completion_init(ate.CmdDone);
    if (start_task(pAd, &ate.TxThread.Task, "ATE_Thread", TestMode_TxThread) == STATUS_OK &&
        wait_for_completion_timeout(ate.CmdDone, ate.WaitTime))
        return STATUS_OK;
    LOG(LOG_BF, LOG_ERROR, "%s,tx thread create fail\n", "TESTMODE_TXTHREAD_INIT");
    stop_ate_tx_thread(pAd);
    return STATUS_FAIL;
}

void stop_ate_tx_thread(VSMP_ADAPTER *pAd)
{
    if (!stop_task(&pAd->ATECtrl.TxThread.Task))
        LOG(LOG_BF, LOG_ERROR, "kill ATE Tx task failed!\n");
    LOG(LOG_BF, LOG_TRACE, "%s, thread_idx:%d\n", "TESTMODE_TXTHREAD_RELEASE", pAd->ATECtrl.TxThread.Index);
}

void QL_ATETxControl(VSMP_ADAPTER *pAd, u32 band, NDIS_PACKET *pkt)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    if (ate.TxDoneMode != ATE_TX_DONE_NORMAL)
        return;
    if (pkt) {
        const PacketControlBlock &marks = packet_control_block(pkt);
        if (!(marks.kind & PKT_KIND_TEST)) // a frame that the access point has queued before the test
            return;
        const WDEV *wdev = wdev_at(pAd, marks.wdev_idx);
        if (!wdev) {
            LOG(LOG_BF, LOG_ERROR, "%s, cannot find wdev by idx:%x\n", __func__, marks.wdev_idx);
            return;
        }
        LOG(LOG_BF, LOG_LOUD, "%s, wdev_idx:%x\n", __func__, marks.wdev_idx);
        band = HcGetBandByChannel(pAd, wdev->channel);
        ate.Band[band & 1].TxDoneCount++;
    } else if (band >= HDEV_BAND_NUM) {
        LOG(LOG_BF, LOG_ERROR, "%s, Wrong band_idx %u\n", __func__, band);
        return;
    }
    wake_ate_tx_thread(pAd, band & 1);
}

// --- start and stop of test frames ---------------------------------------------------------------------------------
Status ate_quiesce_band(VSMP_ADAPTER *pAd, u8 band, bool stop_dma)
{
    constexpr u32 settle_ms = 30;
    Status status = QlATESetMacTxRx(pAd, ATE_MAC_RXV, FALSE, band);
    msleep(settle_ms);
    for_each_bss_device<queue_stop>(pAd);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    if (stop_dma)
        AsicSetWPDMA(pAd, PDMA_TX, FALSE);
    if (pAd->ATECtrl.Band[band].Mode & ATE_MODE_BIT_RXFRAME)
        status = first_failure(status, QlATESetMacTxRx(pAd, ATE_MAC_RXV, TRUE, band));
    for_each_bss_device<queue_wake>(pAd);
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    return status;
}

Status ate_set_tx_paths_and_mcs32(VSMP_ADAPTER *pAd, u8 band_idx)
{
    const ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    Status status = QlATEInitCCK_OFDM_Path(pAd, band_idx);
    if (status == STATUS_OK && band.TxMode <= MODE_OFDM)
        status = QlATESetCCK_OFDM_Path(pAd, band.TxAntennaSel, band_idx);
    if (status == STATUS_OK && band.Mcs == HT_DUPLICATE_MCS)
        status = ql_ate_mcs32_handle(pAd, pAd->ATECtrl.Wcid, band.BW);
    return status;
}

// Queues frames while the MAC doesn't transmit, then lets the MAC send them in one burst.
static Status queue_frames_and_start_burst(VSMP_ADAPTER *pAd, u8 band, u32 count)
{
    // If this fails, the MAC sends the first frames at once instead of in the burst.
    ignore_failure(QlATESetMacTxRx(pAd, ATE_MAC_TX, FALSE, band));
    AsicSetWPDMA(pAd, PDMA_TX_RX, TRUE);
    while (count && QL_ATETxPkt(pAd, band) == STATUS_OK)
        count--;
    QL_ATETxControl(pAd, band, nullptr); // the TX thread queues all frames that are not queued yet
    const Status status = QlATESetMacTxRx(pAd, ATE_MAC_TX, TRUE, band);
    // Repeats a failed command once: otherwise, the frames would stay queued for good.
    return status != STATUS_OK ? QlATESetMacTxRx(pAd, ATE_MAC_TX, TRUE, band) : status;
}

static Status queue_first_frames(VSMP_ADAPTER *pAd, const char *name, u8 band_idx, bool ahead)
{
    const ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    if (ahead)
        return queue_frames_and_start_burst(pAd, band_idx, std::min(band.TxCount, MAX_QUEUED_FRAMES));
    if (band.PktTxTime) {
        LOG(LOG_BF, LOG_TRACE, "%s(): ate_tx_cnt=%d, pkt_tx_time=%d, pkt_ampdu_cnt=%d!\n", name, band.TxCount,
            band.PktTxTime, band.AmpduCount);
        return queue_frames_and_start_burst(pAd, band_idx,
                                            std::min(std::max(band.AmpduCount, band.TxCount), MAX_BURST_FRAMES));
    }
    QL_ATETxControl(pAd, band_idx, nullptr);
    AsicSetWPDMA(pAd, PDMA_TX_RX, TRUE);
    return STATUS_OK;
}

static Status start_test_frames(VSMP_ADAPTER *pAd, const char *name, u8 band_idx, bool ahead)
{
    ATE_BAND_INFO *band = &pAd->ATECtrl.Band[band_idx];
    LOG(LOG_BF, LOG_TRACE, "%s(): band_idx:%u, ch:%x, cntl_ch:%x, wdev_idx:%x\n", name, band_idx, band->Channel,
        band->ControlChannel, band->wdev_idx);
    band->TxedCount = 0;
    Status status = QlATESetMacTxRx(pAd, ATE_MAC_TX, TRUE, band_idx);
    if (status == STATUS_OK)
        status = ate_set_tx_paths_and_mcs32(pAd, band_idx);
    if (status == STATUS_OK)
        status = ate_quiesce_band(pAd, band_idx, !ahead);
    if (status == STATUS_OK)
        status = QL_ATEGenPkt(pAd, band_idx);
    if (status == STATUS_OK) {
        band->Mode |= ATE_MODE_BIT_TXFRAME;
        band->TxPending = TRUE;
        status = queue_first_frames(pAd, name, band_idx, ahead);
    }
    if (status != STATUS_OK) {
        LOG(LOG_BF, LOG_ERROR, "%s() Err %d, wdev_idx:%x\n", name, status, band->wdev_idx);
        ignore_failure(ate_stop_frames_and_mps(pAd, band_idx)); // "status" already contains an error to return
    }
    return status;
}

Status QL_ATEStartTx(VSMP_ADAPTER *pAd, u8 band)
{
    const Status refused = ate_check_start_allowed(pAd, band, ATE_START_FRAMES);
    return refused != STATUS_OK ? refused : start_test_frames(pAd, __func__, band, false);
}

Status QL_ATEStartTxSKB(VSMP_ADAPTER *pAd, u8 band)
{
    const Status refused = ate_check_start_allowed(pAd, band, ATE_START_FRAMES);
    return refused != STATUS_OK ? refused : start_test_frames(pAd, __func__, band, true);
}

Status ate_start_mps_frames(VSMP_ADAPTER *pAd, u8 band) { return start_test_frames(pAd, __func__, band, false); }

Status ate_stop_frames_and_mps(VSMP_ADAPTER *pAd, u8 band_idx)
{
    constexpr u32 ended = ATE_MODE_BIT_TXFRAME | ATE_MODE_BIT_TXCARR | ATE_MODE_BIT_TXCARS;
    ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    if (!band)
        return STATUS_FAIL;
    AsicSetWPDMA(pAd, PDMA_TX_RX, FALSE);
    band->TxPending = FALSE;
    band->Mode &= ~ended;
    if (band->Mode & ATE_MODE_BIT_MPS)
        end_and_free_mps_sequence(pAd, band_idx);
    band->TxedCount = 0;
    AsicSetWPDMA(pAd, PDMA_TX_RX, TRUE);
    return QlATEInitCCK_OFDM_Path(pAd, band_idx);
}

Status ate_stop_continuous_tx_and_tone(VSMP_ADAPTER *pAd, u8 band_idx)
{
    const ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    if (!band)
        return STATUS_FAIL;
    Status status = STATUS_OK;
    if (band->Mode & ATE_MODE_BIT_TXCONT)
        status = send_with_one_retry([=] { return QL_ATEStopContinousTx(pAd, 1, band_idx); });
    if (band->ToneRuns)
        status = first_failure(status, send_with_one_retry([=] {
                                   return QL_ATEDBDCTxTone(pAd, {.BandIdx = band_idx, .Band = band_idx});
                               }));
    return status;
}

Status QL_ATEStopTx(VSMP_ADAPTER *pAd, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s, band:%u\n", __func__, band);
    const Status status = ate_stop_continuous_tx_and_tone(pAd, band);
    return first_failure(status, ate_stop_frames_and_mps(pAd, band));
}
