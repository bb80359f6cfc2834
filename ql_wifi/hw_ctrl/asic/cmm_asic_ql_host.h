// Operations of the QL5290 for which the driver accesses registers: host DMA, the RX vector, counters and settings of
// test mode. The last section has operations that this chip doesn't support.
#pragma once

#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/netdev.h"

// --- host DMA ------------------------------------------------------------------------------------------------
// Resets the DMA engine, because it may have fetched descriptors in advance. The driver then drops the first received
// buffers.
void PciResetPDMAToMakeSurePreFetchIndexCorrect(VSMP_ADAPTER *);
void EnhancedPDMAInit(VSMP_ADAPTER *);
void QlAsicSetWPDMA(VSMP_ADAPTER *, u32 path, u8 enable, u8 burst_size); // path: PDMA_*
// returns true when DMA is idle, or false if DMA is still busy after all rounds or the card is gone
bool QlAsicWaitPDMAIdle(VSMP_ADAPTER *, int rounds, int delay_us);
bool QlAsicCheckDMAIdle(VSMP_ADAPTER *);

// --- identity and firmware -----------------------------------------------------------------------------------
void QlAsicGetMacInfo(VSMP_ADAPTER *, u32 *chip_id, u32 *hw_version, u32 *fw_version);
// Returns how far the chip has started. Bit 0: the ROM code is ready. Bits 0 to 2 all set: both processors run their
// firmware.
u32 QlAsicGetFwSyncValue(VSMP_ADAPTER *);

// --- MAC paths and queues --------------------------------------------------------------------------------------
enum : int { MAC_PATH_RXV = 4 };
// switches the RX vector on or off; does nothing unless "path" is MAC_PATH_RXV
void QlAsicSetMacTxRx(VSMP_ADAPTER *, int path, u8 enable, u8 band);
bool set_get_fid(VSMP_ADAPTER *, char *queue); // logs the first six frames in a queue of the packet switch engine

// --- counters --------------------------------------------------------------------------------------------------
// Returns the busy time of a band's channel in microseconds, as a running total that wraps around. Each caller stores
// the last total, and subtracts it from the next. No other code may read the chip's register: each read clears it.
u32 update_ch_busy_total(VSMP_ADAPTER *, u8 band);
// Like update_ch_busy_total(), but also writes log lines. Without DBDC, always returns the busy time of band 0.
u32 QlAsicGetChBusyCnt(VSMP_ADAPTER *, u8 band);
u32 QlAsicGetCrcErrCnt(VSMP_ADAPTER *);
u32 QlAsicGetCCACnt(VSMP_ADAPTER *);
// returns one of the chip's receive counters; type: 1 to 24; reading clears most counters
u32 QlAsicGetRxStat(VSMP_ADAPTER *, u32 type);

// --- test mode -------------------------------------------------------------------------------------------------
void QlAsicSetTSSI(VSMP_ADAPTER *, u8 on, u8 wf_select); // wf_select: 0 for WF path 0, 1 for path 1, 2 for both
void QlAsicSetDPD(VSMP_ADAPTER *, u8 on, u8 wf_select);

// Logs that only other chips support this operation.
void log_unsupported_by_hif_ql(const char *caller, int line, u32 level);

// --- operations without effect on this chip ----------------------------------------------------------------------
inline void QlAsicWaitMacTxRxIdle(VSMP_ADAPTER *) {}
inline void QlAsicSetMacWD(VSMP_ADAPTER *) {}
inline bool QlAsicTOPInit(VSMP_ADAPTER *) { return true; }
inline void QlAsicSetDmaByPassMode(VSMP_ADAPTER *) {}
inline void QlAsicGetMcuStatus(VSMP_ADAPTER *) {}
inline void QlAsicInitMac(VSMP_ADAPTER *) {}
inline void QlAsicResetBBPAgent(VSMP_ADAPTER *) {}
inline void QlAsicSetGPTimer(VSMP_ADAPTER *, int, u32) {}
inline void QlAsicAddSharedKeyEntry(VSMP_ADAPTER *, u8, u8, const void *) {}
inline void QlAsicRemoveSharedKeyEntry(VSMP_ADAPTER *, u8, u8) {}
void QlAsicSetMbssMode(VSMP_ADAPTER *, u8 num);
void QlAsicAddPairwiseKeyEntry(VSMP_ADAPTER *, u8 wcid, const void *key);
void QlAsicRemovePairwiseKeyEntry(VSMP_ADAPTER *, u8 wcid);

void QlAsicSendCommandToMcu(VSMP_ADAPTER *, u8 command, u8 token, u8 arg0, u8 arg1);
void QlAsicSetTxPreamble(VSMP_ADAPTER *, u32 preamble);
void QlAsicSetVesnorBurstMode(VSMP_ADAPTER *, u32 enable);
void QlAsicUpdateWCIDIVEIV(VSMP_ADAPTER *, u8 wcid, u32 iv, u32 eiv);
void QlAsicUpdateWcidAttributeEntry(VSMP_ADAPTER *, u8 bss, u8 key_idx, u32 cipher, u8 wcid, u8 key_type);
void QlAsicReadAggCnt(VSMP_ADAPTER *, u32 *counts, u32 num);
