// Transmit settings that the driver adapts at run time: bursts of the best-effort queue, A-MPDU and A-MSDU sizes, and
// RTS.
#pragma once

#include "ql_wifi/records/hdev.h"

// Transmit settings that the driver has adapted on one band to the traffic of its stations (ap_tx_tuning.cpp). A field
// with the name ...Wdev is the index of an interface in wdev_list + 1, or 0 for none.
struct AP_TX_TUNING {
    u8 ManyReceiversBurstWdev;                 // interface that sends bursts, since many stations receive much data
    u8 AmpduWdev;                              // interface with larger A-MPDUs
    u8 TxopWdev;                               // interface that sends longer bursts, since it has one fast station
    u16 Txop;                                  // burst length of TxopWdev, in units of 32 us
    u32 LastAmpduSuccessNum, LastAmpduFailNum; // values of the band's A-MPDU counters at the last check
    u8 RtsOff;                                 // 1: RTS is off, because few frames fail
};

struct BurstTuning {
    AP_TX_TUNING ApTxTuning[HDEV_BAND_NUM];
    u8 SingleReceiverBurstWdev; // interface that sends bursts to the only busy station on 2.4 GHz
    // A-MSDU size that the driver last selected (AMSDU_*); 0: none yet. It is stored to detect changes: the driver
    // sends the firmware a command for each change, but the command doesn't contain the size.
    u8 AmsduLevel;
    // TXOP length in units of 32 us, requested because of interference on the band; 0: no request
    u16 InterferenceTxop[HDEV_BAND_NUM];
    // TXOP length in units of 32 us, requested while two or more stations support MU-MIMO; 0: no request
    u16 MuMimoTxop;
};
