/*
 * Hands received packets straight up: an AMPDU subframe is routed by its flags, and a packet given
 * to BAReorder is indicated at once as an 802.3 frame, without buffering by sequence number.
 */
#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"

#include "ql_wifi/embedded/tx_rx/rx_eapol.h"
#include "ql_wifi/embedded/tx_rx/rx_indicate.h"
#include "ql_wifi/records/adapter.h"

int CntlEnqueueForRecv(VSMP_ADAPTER *, u8, u32, const u8 *) { return TRUE; }
void ba_timeout_monitor(VSMP_ADAPTER *) {}

void Indicate_AMPDU_Packet(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    // EAPOL is tested first, so a packet carrying both flags goes the EAPOL way.
    if (pRxBlk->Flags & fRX_EAP)
        Indicate_EAPOL_Packet(pAd, pRxBlk, wdev_idx);
    else if (pRxBlk->Flags & fRX_AMSDU)
        Indicate_AMSDU_Packet(pAd, pRxBlk, wdev_idx);
    else
        Indicate_Legacy_Packet(pAd, pRxBlk, wdev_idx);
}
void BAReorder(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx) { Indicate_802_3_Packet(pAd, pRxBlk, wdev_idx); }
