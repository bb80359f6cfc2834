// What makes the driver ask for bursts of the best-effort queue, or forbid them.
#pragma once

#include "ql_wifi/records/hdev.h"

// What the stations' traffic made the access point ask for, on one band. An interface is its slot + 1; 0: none.
struct AP_TX_TUNING {
    u8 HeavyBurst;             // for this interface: many stations are sent a lot
    u8 AmpduWdev;              // fuller aggregates, for this one
    u8 TxopWdev;               // and long bursts
    u16 Txop;                  // of this length, units of 32 us
    u32 SeenSuccess, SeenFail; // frames of aggregates at the last look
    u8 RtsOff;                 // there were no errors
};

struct BurstTuning {
    AP_TX_TUNING ApTxTuning[HDEV_BAND_NUM];
    u8 SingleBurst;                      // the interface whose only busy station gets bursts
    u8 AmsduLevel;                       // 0: not chosen yet
    u16 InterferenceTxop[HDEV_BAND_NUM]; // filed while a band is disturbed; 0: not
    u16 MuMimoTxop;                      // filed while stations can share a transmission; 0: not
};
