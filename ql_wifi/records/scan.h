// A scan that leaves the channel, and what it found.
#pragma once

#include "ql_wifi/records/bss_table.h"
#include "ql_wifi/records/task.h"

enum : u8 { // ScanType
    SCAN_ACTIVE = 0,
    SCAN_ACTIVE_ANY = 1, // with a wildcard SSID
    SCAN_FAST_ACTIVE = 2,
    SCAN_WSC_ACTIVE = 3,
    SCAN_2040_BSS_COEXIST = 4,
    SCAN_PASSIVE = 0x80,
};

struct SCAN_REQ { // body of AP_SYNC_MSG_MLME_SCAN_REQ
    u8 reserved[6];
    u8 BssType; // 2: any
    u8 ScanType;
    u8 SsidLen;
    char Ssid[SSID_LEN_MAX];
};
static_assert(sizeof(SCAN_REQ) == 41);

struct PARTIAL_SCAN { // a few channels at a time, beside the traffic
    u8 bScanning;
    u8 NumOfChannels; // left in this step
    u8 LastScanChannel;
    u32 TickCount;
    WDEV *pwdev;
};

struct SCAN_CTRL {
    u8 ScanType, BssType;
    u8 Channel;     // 0: none is left
    u8 IsCancelled; // 1: a restart of its band has cancelled the latest scan
    u8 SsidLen;
    char Ssid[SSID_LEN_MAX + 1];
    VSMP_TIMER ScanTimer;
    PARTIAL_SCAN PartialScan;
};

struct Scanning {
    SCAN_CTRL ScanCtrl;
    BSS_TABLE ScanTab;
    WDEV *ScanWdev;    // the interface for which the running scan was asked
    u32 ApScanRunning; // 1 from the request to the return to the own channel
    u32 LastScanTime;  // ticks
};
