/*
 * Takes ownership of received packets: those given to dev_rx_data_frm are freed, while 802.3
 * frames go up on their interface's network device.
 */
#include "ql_wifi/embedded/tx_rx/rx_data.h"

#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

void dev_rx_data_frm(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk) { VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket); }

// Up on the device of its interface.
void dev_rx_802_3_data_frm(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    NDIS_PACKET *pkt = pRxBlk->pRxPacket;
    WDEV *wdev = WdevSearchByWcid(pAd, pRxBlk->wcid);
    // The sender's entry decides first; bss_idx serves frames whose wcid belongs to no device.
    if (!wdev)
        wdev = WdevSearchByOmacIdx(pAd, pRxBlk->bss_idx);
    // Without a network device nobody can take the packet, so it is freed here.
    if (!wdev || !wdev->if_dev) {
        VSMPFreeNdisPacket(pAd, pkt);
        return;
    }
    pkt->dev = wdev->if_dev;
    announce_802_3_packet(pAd, pkt, OPMODE_AP);
}
