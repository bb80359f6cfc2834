/*
 * Handles a received frame in two steps: header_packet_process counts it and weeds out empty and
 * damaged ones, then rx_packet_process finds the interface and passes the packet up. Either step
 * may free the packet.
 */
#include "ql_wifi/embedded/tx_rx/rx_frame.h"

#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"

int header_packet_process(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, RX_BLK *pRxBlk)
{
    if (pRxBlk->DataSize == 0) {
        LOG(LOG_RX, LOG_TRACE, "%s():Packet Length is zero!\n", __func__);
        free_received(pAd, pRxBlk, pkt);
        // Tells the caller that the packet is gone and must not be used again.
        return RX_FRAME_FREED;
    }
    // Counting comes before the CRC test, so a damaged frame appears in both the frame and error
    // counters, while an empty one appears in neither.
    pAd->RxByteCnt += pRxBlk->DataSize;
    pAd->OneSecRxByteCnt += pRxBlk->DataSize;
    pAd->RxFrameCnt++;
    pAd->OneSecRxFrameCnt++;
    pAd->ReceivedFragmentCount++;
    if (!pRxBlk->pRxInfo->Crc)
        return 0;
    pAd->RxErrorCnt++;
    free_received(pAd, pRxBlk, pkt);
    return RX_FRAME_FREED;
}

// Ethernet frames go up on their interface's device; nobody waits for the others yet.
int rx_packet_process(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, RX_BLK *pRxBlk)
{
    WDEV *wdev = WdevSearchByWcid(pAd, pRxBlk->wcid);
    if (!wdev)
        wdev = WdevSearchByOmacIdx(pAd, pRxBlk->bss_idx);
    if (!(pRxBlk->Flags & fRX_HDR_TRANS) || !wdev || !wdev->if_dev) {
        VSMPFreeNdisPacket(pAd, pkt);
        // The result is 0 whether the packet was freed or delivered; the caller no longer owns it
        // in either case.
        return 0;
    }
    pkt->dev = wdev->if_dev;
    announce_802_3_packet(pAd, pkt, OPMODE_AP);
    return 0;
}
