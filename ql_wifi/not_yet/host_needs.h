// What the host interface calls of files that are still to come.
#pragma once

#include "ql_wifi/records/adapter.h"

// embedded/common/cut_through.h
u32 cut_through_get_mode(const u32 *CtMode);
NDIS_PACKET *cut_through_tx_deq(CT_CTRL_BLOCK *, u32 token, u8 *type);
u16 cut_through_rx_enq(CT_CTRL_BLOCK *, void *buffer, u8 type);
void cut_through_rx_pkt_assign(CT_CTRL_BLOCK *, u32 token, NDIS_PACKET *);
int cut_through_rx_mark_rxdone(CT_CTRL_BLOCK *, u32 token); // TRUE: marked
u32 cut_through_rx_in_order(CT_CTRL_BLOCK *, u32 token);
u32 cut_through_rx_drop(CT_CTRL_BLOCK *, u32 token);
NDIS_PACKET *cut_through_rx_deq(CT_CTRL_BLOCK *, u32 token, u8 *type);
void cut_through_tx_resume(CT_CTRL_BLOCK *); // after tokens came back

// embedded/common/cmm_mac_pci.h
void VSMPRingCleanUp(VSMP_ADAPTER *, u8 ring);
int MonitorTxRing(VSMP_ADAPTER *); // TRUE: DMA is stuck
int MonitorRxRing(VSMP_ADAPTER *);

// hw_ctrl/hdev_ctrl.h
u8 HcGetBandByWdev(const WDEV *);
u8 HcGetBandByChannel(VSMP_ADAPTER *, u8 channel);
u8 HcGetBcnQueueIdx(VSMP_ADAPTER *, WDEV *); // HW_QUEUE_BCN_*
u8 HcGetAmountOfBand(VSMP_ADAPTER *);
int HcSetRadioCurStatByChannel(VSMP_ADAPTER *, u8 channel, u8 state); // RADIO_STAT_*
void HcSetAllSupportedBandsRadioOff(VSMP_ADAPTER *);
void HcSetAllSupportedBandsRadioOn(VSMP_ADAPTER *);
void TaTidRecAndCmp(VSMP_ADAPTER *, const RX_BLK *, u16 sn, u8 tid);

// hw_ctrl/hdev_resource.h
u8 HcGetMaxStaNum(VSMP_ADAPTER *);

// hw_ctrl/hw_ctrl_cmd.h: requests of the hardware-control thread
int VSMP_RADIO_ON_OFF_CTRL(VSMP_ADAPTER *, u8 band, u8 state); // waits; RADIO_STAT_*
int VSMP_STA_ENTRY_ADD(VSMP_ADAPTER *, u32 wcid, const u8 *addr, u8 is_bss, u8 reset);

// embedded/common/uapsd.h
void UAPSD_SP_CloseInRVDone(VSMP_ADAPTER *);

// test_mode/ate.h
struct ATE_MAC_STATISTIC {
    u32 reserved0[24];
    u32 RxMacCount;
};
int QL_ATETxControl(VSMP_ADAPTER *, u32 band, NDIS_PACKET *);                 // counts a frame that left
u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *, u32 request, const void *record); // 0: RXV_ENTRY, 3: ATE_MAC_STATISTIC
