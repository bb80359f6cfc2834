#include "ql_wifi/embedded/tx_rx/wdev_rx.h"

#include "ql_wifi/embedded/common/power_save/uapsd.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

// The token keeps the packet until the firmware has told the frame's place in the order.
static NDIS_PACKET *take_from_token(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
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

static void receive(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS) || pRxBlk->Flags & fRX_EVENT_TAKEN) {
        free_received(pAd, pRxBlk, pkt);
        return;
    }
    if (header_packet_process(pAd, pkt, pRxBlk))
        return;
    if (pAd->RxRing[0].CutThroughRx)
        pkt = take_from_token(pAd, pRxBlk);
    if (pkt)
        rx_packet_process(pAd, pkt, pRxBlk);
}

static bool must_stop(const VSMP_ADAPTER *pAd)
{
    const bool gone = flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST);
    return (gone && !flags_any(&pAd->Flags, fVSMP_ADAPTER_POLL_IDLE)) || IsStopingPdma(&pAd->SerCurStat);
}

// TRUE: there may be more.
static int take_frames(VSMP_ADAPTER *pAd)
{
    u32 pending = 0;
    for (u32 taken = 0; taken < RING_MAX_PER_RUN; taken++) {
        if (must_stop(pAd))
            return FALSE;

        RX_BLK block;
        RX_BLK *pRxBlk = &block;
        os_zero_mem(pRxBlk, sizeof(*pRxBlk));
        u8 reschedule;
        NDIS_PACKET *pkt = GetPacketFromRxRing(pAd, &pRxBlk, &reschedule, &pending, 0);
        if (pkt)
            receive(pAd, pRxBlk, pkt);
        else if (!pending)
            return FALSE;
    }
    return TRUE;
}

int vsmp_rx_done_handle(VSMP_ADAPTER *pAd)
{
    const int more = take_frames(pAd);
    UAPSD_SP_CloseInRVDone(pAd);
    return more;
}
