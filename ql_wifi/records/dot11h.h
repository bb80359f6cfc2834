// Spectrum management (802.11h): whether the 5 GHz band may send, its announced channel switches, and the measurement
// and TPC requests that wait for a report.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u8 { // DOT11_H::RDMode
    RD_NORMAL_MODE = 0,
    RD_SWITCHING_MODE = 1, // beacons announce a channel switch
    RD_SILENCE_MODE = 2,   // the band sends nothing: a CAC runs, or radar was detected
};

struct DOT11_H {
    u8 RDMode;
    // Countdown of a channel switch. CSCount: number of steps done, usually one for each beacon. CSPeriod: number of
    // steps of the whole countdown.
    u8 CSCount, CSPeriod;
    u32 SecondsCount;         // seconds since the last CAC began; no code reads this field
    u16 RDCount;              // seconds of the current CAC that have passed; seconds with a scan don't count
    u16 ChMovingTime;         // duration of a CAC in seconds
    u16 ZeroWaitChMovingTime; // duration in seconds of the short CAC that follows a zero-wait CAC
    u8 OrgCh, NewCh;
    u8 IsSwitchAnnounced; // 1: beacons announce a channel switch that has not ended
};

constexpr u32 SPECTRUM_REQ_NUM = 32;

struct SPECTRUM_REQ {    // a measurement or TPC request that waits for the peer's report
    SPECTRUM_REQ *pNext; // next request in the same bucket
    u32 InsertTime;      // time of the request, in ticks
    u8 Valid;
    u8 Token;
};
struct SPECTRUM_REQ_TAB {
    u8 Count;
    SPECTRUM_REQ *Bucket[SPECTRUM_REQ_NUM]; // index: Token % SPECTRUM_REQ_NUM
    SPECTRUM_REQ Entry[SPECTRUM_REQ_NUM];
};

struct SpectrumManagement {
    DOT11_H Dot11_H;
    SPECTRUM_REQ_TAB *pMeasureReqTab, *pTpcReqTab; // null: the card is closed, or the allocation failed
    SpinLock SpectrumReqLock;                      // guards both tables; taken with BhLock
};
