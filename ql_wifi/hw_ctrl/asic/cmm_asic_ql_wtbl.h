// The station table reached through the register window, for the few things that the firmware does not do: fixed
// rates, counters, signal levels and sequence numbers.
#pragma once

#include "ql_wifi/records/adapter.h"

constexpr u32 RATE_TABLE_SIZE = 8;

struct TX_CAP_INFO { // a fixed rate's capabilities
    u8 ShortGi;
    u8 Bw;   // BW_20 to BW_160; 4 counts as 160 MHz
    u8 Ldpc; // bit 0 for HT, bit 1 for VHT
};

int IsQlAsicWtblIndirectAccessIdle(VSMP_ADAPTER *); // 1: idle, 0 after 100 busy reads
int WtblWaitIdle(VSMP_ADAPTER *);                   // the same, 50 us apart

int QlAsicWtblDwWrite(VSMP_ADAPTER *, u32 entry_addr, u8 dw, u32 value); // not the words that hold the address
int wtbl_clear_counters(VSMP_ADAPTER *, u8 wcid, u32 entry_addr);
int wtbl_dw3_clear_bit30(VSMP_ADAPTER *, u32 dw3_addr);

void QlAsicTxCapAndRateTableUpdate(VSMP_ADAPTER *, u8 wcid, const TX_CAP_INFO *, const u32 rates[RATE_TABLE_SIZE],
                                   u8 spatial_extension);
int WtblTxRateCounterGet(VSMP_ADAPTER *, u8 wcid, u32 words[4]); // reads the counters and clears them. 0: no such entry
void QlAsicTxCntUpdate(VSMP_ADAPTER *, u8 wcid, TX_CNT_INFO *);  // an unknown WCID leaves the result untouched
void QlRssiGet(VSMP_ADAPTER *, u8 wcid, s8 rssi[4]);             // dBm, -127: nothing heard
void QlAsicRcpiReset(VSMP_ADAPTER *, u8 wcid);
u16 QlAsicGetTidSnByDriver(VSMP_ADAPTER *, u8 wcid, u8 tid);
void QlAsicGetTxTscByDriver(VSMP_ADAPTER *, WDEV *, u8 tsc[6]); // of the interface's group key

// The test mode writes an entry itself.
void QlAsicUpdateRxWCIDTable(VSMP_ADAPTER *, WCID_TABLE_INFO);
void QlAsicUpdateRxWCIDTableByDriver(VSMP_ADAPTER *, WCID_TABLE_INFO);
