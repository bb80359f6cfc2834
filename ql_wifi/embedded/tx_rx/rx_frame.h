// A received frame checked, and on its way by its type.
#pragma once

#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/records/adapter.h"

constexpr int RX_FRAME_FREED = 2;
int header_packet_process(VSMP_ADAPTER *, NDIS_PACKET *, RX_BLK *); // 0: the frame goes on, or RX_FRAME_FREED
int rx_packet_process(VSMP_ADAPTER *, NDIS_PACKET *, RX_BLK *);     // takes the packet; 0

// Each takes the block's packet.
void dev_rx_mgmt_frm(VSMP_ADAPTER *, RX_BLK *);
void dev_rx_ctrl_frm(VSMP_ADAPTER *, RX_BLK *);

// The entry that the frame's WCID names, when that is one station's.
inline MAC_TABLE_ENTRY *rx_entry(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    return pRxBlk->wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[pRxBlk->wcid] : nullptr;
}
