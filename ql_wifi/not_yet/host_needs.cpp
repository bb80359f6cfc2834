/*
 * Gives the host interface fixed answers: one band, its beacon queue on band 0, and radio or
 * station requests that return 0 without acting. Cut-through hands out no tokens and holds no
 * packets.
 */
#include "ql_wifi/not_yet/host_needs.h"

u8 HcGetBcnQueueIdx(VSMP_ADAPTER *, WDEV *) { return HW_QUEUE_BCN_BAND0; }
u8 HcGetAmountOfBand(VSMP_ADAPTER *) { return 1; }
int HcSetRadioCurStatByChannel(VSMP_ADAPTER *, u8, u8) { return 0; }
void HcSetAllSupportedBandsRadioOff(VSMP_ADAPTER *) {}
void HcSetAllSupportedBandsRadioOn(VSMP_ADAPTER *) {}
void TaTidRecAndCmp(VSMP_ADAPTER *, const RX_BLK *, u16, u8) {}
int VSMP_RADIO_ON_OFF_CTRL(VSMP_ADAPTER *, u8, u8) { return 0; }
int VSMP_STA_ENTRY_ADD(VSMP_ADAPTER *, u32, const u8 *, u8, u8) { return 0; }
void UAPSD_SP_CloseInRVDone(VSMP_ADAPTER *) {}
int QL_ATETxControl(VSMP_ADAPTER *, u32, NDIS_PACKET *) { return 0; }
u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *, u32, const void *) { return 0; }

// Unlike its neighbours this passes on the caller's value, so CtMode must not be null.
u32 cut_through_get_mode(const u32 *CtMode) { return *CtMode; }
// The type output stays unwritten when nullptr is returned, so test the packet before reading it.
NDIS_PACKET *cut_through_tx_deq(CT_CTRL_BLOCK *, u32, u8 *) { return nullptr; }
// CT_TOKEN_NONE tells the caller that the buffer was not enqueued.
u16 cut_through_rx_enq(CT_CTRL_BLOCK *, void *, u8) { return CT_TOKEN_NONE; }
void cut_through_rx_pkt_assign(CT_CTRL_BLOCK *, u32, NDIS_PACKET *) {}
int cut_through_rx_mark_rxdone(CT_CTRL_BLOCK *, u32) { return FALSE; }
u32 cut_through_rx_in_order(CT_CTRL_BLOCK *, u32) { return 0; }
u32 cut_through_rx_drop(CT_CTRL_BLOCK *, u32) { return 0; }
NDIS_PACKET *cut_through_rx_deq(CT_CTRL_BLOCK *, u32, u8 *) { return nullptr; }
void cut_through_tx_resume(CT_CTRL_BLOCK *) {}
void VSMPRingCleanUp(VSMP_ADAPTER *, u8) {}
// TRUE would mean stuck DMA, so neither monitor ever reports a hang.
int MonitorTxRing(VSMP_ADAPTER *) { return FALSE; }
int MonitorRxRing(VSMP_ADAPTER *) { return FALSE; }
