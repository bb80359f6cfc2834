// Direct access to the chip's station table through the register window. The driver uses it for what the firmware does
// not offer: fixed rates without rate adaptation by the firmware, counters, signal strength, sequence numbers, and
// entries for test mode.
#pragma once

#include "ql_wifi/records/adapter.h"

constexpr u32 RATE_TABLE_SIZE = 8;

struct TX_CAP_INFO { // transmit options of a fixed rate
    u8 ShortGi;
    u8 Bw;   // BW_20 to BW_160; 4 counts as 160 MHz
    u8 Ldpc; // bit 0: LDPC for HT rates; bit 1: LDPC for VHT rates
};

bool IsQlAsicWtblIndirectAccessIdle(VSMP_ADAPTER *); // returns true if the table is idle, or false after 100 busy reads
bool WtblWaitIdle(VSMP_ADAPTER *); // waits up to 5 ms until the table is idle; returns false if it is still busy

// Writes one word of a station table entry. Refuses words 0 and 1, which contain the station's MAC address.
void QlAsicWtblDwWrite(VSMP_ADAPTER *, u32 entry_addr, u8 dw, u32 value);
void wtbl_clear_counters(VSMP_ADAPTER *, u8 wcid, u32 entry_addr);
void wtbl_dw3_clear_bit30(VSMP_ADAPTER *, u32 dw3_addr);

void QlAsicTxCapAndRateTableUpdate(VSMP_ADAPTER *, u8 wcid, const TX_CAP_INFO *, const u32 rates[RATE_TABLE_SIZE],
                                   u8 spatial_extension);
// Reads four words with the TX counters of a station, and clears these counters. Returns false if the WCID has no
// entry.
bool WtblTxRateCounterGet(VSMP_ADAPTER *, u8 wcid, u32 words[4]);
void QlAsicTxCntUpdate(VSMP_ADAPTER *, u8 wcid, TX_CNT_INFO *); // leaves the result unchanged if the WCID is unknown
// Reads the signal strength of a station at each receive path, in dBm. -110: nothing was received. -127: the WCID has
// no entry, or the entry's value is invalid.
void QlRssiGet(VSMP_ADAPTER *, u8 wcid, s8 rssi[4]);
void QlAsicRcpiReset(VSMP_ADAPTER *, u8 wcid);
u16 QlAsicGetTidSnByDriver(VSMP_ADAPTER *, u8 wcid, u8 tid);
void QlAsicGetTxTscByDriver(VSMP_ADAPTER *, WDEV *, u8 tsc[6]); // reads the packet number of the interface's group key

// These functions write a station table entry without the firmware. Only test mode uses them.
void QlAsicUpdateRxWCIDTable(VSMP_ADAPTER *, WCID_TABLE_INFO);
void QlAsicUpdateRxWCIDTableByDriver(VSMP_ADAPTER *, WCID_TABLE_INFO);
