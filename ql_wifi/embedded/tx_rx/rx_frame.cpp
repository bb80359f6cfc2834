#include "ql_wifi/embedded/tx_rx/rx_frame.h"

#include "ql_wifi/embedded/tx_rx/rx_data.h"
#include "ql_wifi/os/linux/packet.h"

int rx_packet_process(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, RX_BLK *pRxBlk)
{
    enum : u8 { TYPE_MGMT = 0, TYPE_CTRL = 1, TYPE_DATA = 2, TYPE_NONE = 3 };
    pRxBlk->pRxPacket = pkt;
    switch (pRxBlk->pHeader ? pRxBlk->pHeader[0] >> 2 & 3 : TYPE_NONE) {
    case TYPE_DATA:
        if (pRxBlk->Flags & fRX_HDR_TRANS)
            dev_rx_802_3_data_frm(pAd, pRxBlk);
        else
            dev_rx_data_frm(pAd, pRxBlk);
        break;
    case TYPE_MGMT:
        dev_rx_mgmt_frm(pAd, pRxBlk);
        break;
    case TYPE_CTRL:
        dev_rx_ctrl_frm(pAd, pRxBlk);
        break;
    default:
        VSMPFreeNdisPacket(pAd, pkt);
    }
    return 0;
}
