// Spectrum management: whether the 5 GHz band may be used, and its move to another channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u8 { // RDMode
    RD_NORMAL_MODE = 0,
    RD_SWITCHING_MODE = 1, // beacons announce the new channel
    RD_SILENCE_MODE = 2,   // listening for radar before it is used
};

struct DOT11_H {
    u8 RDMode;
    u8 CSCount, CSPeriod;     // beacons that have announced the move, and how many have to
    u32 SecondsCount;         // since silence began
    u16 RDCount;              // seconds for which the channel has been checked for radar
    u16 ChMovingTime;         // seconds that such a check takes
    u16 ZeroWaitChMovingTime; // the same for a channel that has already passed a check beside the traffic
    u8 OrgCh, NewCh;
    u8 IsSwitchAnnounced; // 1: beacons announce a move that has not ended
};

constexpr u32 SPECTRUM_REQ_NUM = 32;

struct SPECTRUM_REQ {    // a request to a peer that waits for its report
    SPECTRUM_REQ *pNext; // same bucket
    u32 InsertTime;      // tick
    u8 Valid;
    u8 Token;
};
struct SPECTRUM_REQ_TAB {
    u8 Count;
    SPECTRUM_REQ *Bucket[SPECTRUM_REQ_NUM]; // by token
    SPECTRUM_REQ Entry[SPECTRUM_REQ_NUM];
};

struct SpectrumManagement {
    DOT11_H Dot11_H;
    SPECTRUM_REQ_TAB *pMeasureReqTab, *pTpcReqTab; // null: closed, or no memory
    SpinLock SpectrumReqLock;                      // of both; bottom halves
};
