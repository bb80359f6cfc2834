// A received frame checked, and on its way by its type.
#pragma once

#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

constexpr int RX_FRAME_FREED = 2;
int header_packet_process(VSMP_ADAPTER *, NDIS_PACKET *, RX_BLK *); // 0: the frame goes on, or RX_FRAME_FREED
int rx_packet_process(VSMP_ADAPTER *, NDIS_PACKET *, RX_BLK *);     // takes the packet; 0

// Each takes the block's packet.
void dev_rx_mgmt_frm(VSMP_ADAPTER *, RX_BLK *);
void dev_rx_ctrl_frm(VSMP_ADAPTER *, RX_BLK *);

// The entry that the frame's WCID names, when that is one station's: looked up once for all who ask.
inline MAC_TABLE_ENTRY *rx_entry(VSMP_ADAPTER *, const RX_BLK *pRxBlk) { return pRxBlk->pEntry; }
inline void set_sender(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wcid)
{
    pRxBlk->wcid = wcid;
    pRxBlk->pEntry = wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[wcid] : nullptr;
}

// Who was on the air. Of a translated frame Addr2 is the Ethernet source, which may stand behind the transmitter.
inline const u8 *transmitter_of(const RX_BLK *pRxBlk)
{
    return pRxBlk->Flags & fRX_HDR_TRANS ? rxd_header(pRxBlk->rmac_info)->ta : pRxBlk->Addr2;
}

void count_rx_drop(VSMP_ADAPTER *, const RX_BLK *, bool error); // with the BSS that the frame was for
