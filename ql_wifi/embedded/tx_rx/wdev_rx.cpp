#include "ql_wifi/embedded/tx_rx/wdev_rx.h"

#include "ql_wifi/embedded/common/power_save/uapsd.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/tx_rx/rx_data.h"
#include "ql_wifi/embedded/tx_rx/rx_fast_path.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/test_mode/ate_rx.h"

// Counts a frame, and checks it for errors. False: the frame was dropped.
static bool header_packet_process(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, RX_BLK *pRxBlk)
{
    if (pRxBlk->DataSize == 0) {
        LOG(LOG_RX, LOG_TRACE, "%s():Packet Length is zero!\n", __func__);
        free_received_frame(pAd, pRxBlk, pkt);
        return false;
    }
    count_rx_frame(pAd);
    if (ate_running(pAd)) {
        QL_ATERxDoneHandle(pAd, pRxBlk);
        pRxBlk->pHeader = nullptr; // rx_packet_process() frees the frame without reading it
        return true;
    }
    pAd->ReceivedFragmentCount++;
    if (can_skip_rx_error_check(pRxBlk) || vsmp_chk_rx_err(pAd, pRxBlk))
        return true;
    pAd->RxErrorCnt++;
    free_received_frame(pAd, pRxBlk, pkt);
    LOG(LOG_RX, LOG_TRACE, "%s(): CheckRxError!\n", __func__);
    return false;
}

// Passes the frame to the handler for its type. The packet is no longer the caller's.
static void rx_packet_process(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, RX_BLK *pRxBlk)
{
    enum : u8 { TYPE_MGMT = 0, TYPE_CTRL = 1, TYPE_DATA = 2, TYPE_NONE = 3 };
    pRxBlk->pRxPacket = pkt;
    const u8 type = pRxBlk->pHeader ? pRxBlk->pHeader[0] >> 2 & 3 : u8(TYPE_NONE);
    const bool translated = pRxBlk->Flags & fRX_HDR_TRANS;
    if (type == TYPE_DATA)
        translated ? dev_rx_802_3_data_frm(pAd, pRxBlk) : dev_rx_data_frm(pAd, pRxBlk);
    else if (type == TYPE_MGMT)
        dev_rx_mgmt_frm(pAd, pRxBlk);
    else if (type == TYPE_CTRL)
        dev_rx_ctrl_frm(pAd, pRxBlk);
    else
        VSMPFreeNdisPacket(pAd, pkt);
}

// Returns the packet of a frame that was received in cut-through mode. Null: the packet was dropped, or is not marked
// as in order. The driver never sets this mark, so no frame is delivered in this mode.
static NDIS_PACKET *take_packet_from_token(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    const u32 token = pRxBlk->token_id;
    BhOff guard;
    const bool drop = cut_through_rx_drop(ctrl, token);
    if (!cut_through_rx_mark_rxdone(ctrl, token) || !(drop || cut_through_rx_in_order(ctrl, token)))
        return nullptr;

    u8 type;
    NDIS_PACKET *pkt = cut_through_rx_deq(ctrl, token, &type);
    if (!drop)
        return pkt;
    VSMPFreeNdisPacket(pAd, pkt);
    return nullptr;
}

// Handles a frame that the fast path has not delivered.
static void process_received_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    const RepeatedLineFilter log_limit;
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS) || pRxBlk->Flags & fRX_EVENT_TAKEN) {
        free_received_frame(pAd, pRxBlk, pkt);
        return;
    }
    if (!header_packet_process(pAd, pkt, pRxBlk))
        return;
    if (pAd->RxRing[0].CutThroughRx)
        pkt = take_packet_from_token(pAd, pRxBlk);
    if (pkt)
        rx_packet_process(pAd, pkt, pRxBlk);
}

static bool must_stop_rx(const VSMP_ADAPTER *pAd)
{
    const bool gone = flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST);
    return (gone && !flags_any(&pAd->Flags, fVSMP_ADAPTER_POLL_IDLE)) || IsStopingPdma(&pAd->SerCurStat);
}

// Reads up to RING_MAX_PER_RUN frames. True: the ring may contain more.
static bool process_rx_ring(VSMP_ADAPTER *pAd)
{
    u32 pending = 0;
    for (u32 left = RING_MAX_PER_RUN; left; left--) {
        RX_BLK block;
        RX_BLK *pRxBlk = &block;
        NDIS_PACKET *pkt;
        if (!pAd->RxRing[0].CutThroughRx && is_rx_fast_path_on(pAd)) {
            pkt = rx_ring_run_fast_path(pAd, pRxBlk, &pending, &left);
            if (!left)
                return true;
        } else if (must_stop_rx(pAd)) {
            return false;
        } else {
            os_zero_mem(pRxBlk, sizeof *pRxBlk);
            u8 reschedule;
            pkt = GetPacketFromRxRing(pAd, &pRxBlk, &reschedule, &pending, 0);
        }
        if (pkt)
            process_received_frame(pAd, pRxBlk, pkt);
        else if (!pending)
            return rx_ring_has_leftover_frames(pAd);
    }
    return true;
}

bool vsmp_rx_done_handle(VSMP_ADAPTER *pAd)
{
    const bool more = process_rx_ring(pAd);
    UAPSD_SP_CloseInRVDone(pAd);
    return more;
}
