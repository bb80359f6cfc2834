// What makes the driver ask for bursts of the best-effort queue, or forbid them.
#pragma once

#include "ql_wifi/records/hdev.h"

// What the access point has changed on one band because of its stations' traffic. Interfaces: slot + 1, or 0 for none.
struct AP_TX_TUNING {
    u8 ManyReceiversBurstWdev;                 // the interface that got bursts because many stations receive a lot
    u8 AmpduWdev;                              // the interface that got fuller aggregates
    u8 TxopWdev;                               // the interface that got longer bursts because of one fast station
    u16 Txop;                                  // length of these bursts, units of 32 us
    u32 LastAmpduSuccessNum, LastAmpduFailNum; // frames of aggregates at the last look
    u8 RtsOff;                                 // there were no errors
};

struct BurstTuning {
    AP_TX_TUNING ApTxTuning[HDEV_BAND_NUM];
    u8 SingleReceiverBurstWdev;          // the interface whose only busy station gets bursts
    u8 AmsduLevel;                       // 0: not chosen yet
    u16 InterferenceTxop[HDEV_BAND_NUM]; // asked for while other transmitters disturb the band; 0: not asked for
    u16 MuMimoTxop;                      // asked for while two or more stations can do MU-MIMO; 0: not asked for
};
