// Scans for other access points: the request, the progress, and the table of results.
#pragma once

#include "ql_wifi/records/bss_table.h"
#include "ql_wifi/records/task.h"

enum : u8 { // SCAN_REQ::ScanType and SCAN_CTRL::ScanType
    SCAN_ACTIVE = 0,
    SCAN_ACTIVE_ANY = 1, // probe requests have a wildcard SSID
    SCAN_FAST_ACTIVE = 2,
    SCAN_WSC_ACTIVE = 3,
    SCAN_2040_BSS_COEXIST = 4,
    SCAN_PASSIVE = 0x80,
};

struct SCAN_REQ { // body of the message AP_SYNC_MSG_MLME_SCAN_REQ
    u8 reserved[6];
    u8 BssType; // 2: BSSs of any type
    u8 ScanType;
    u8 SsidLen;
    char Ssid[SSID_LEN_MAX];
};
static_assert(sizeof(SCAN_REQ) == 41);

// A scan that visits one channel in each step. Between two steps, the radio is on its operating channel.
struct PARTIAL_SCAN {
    u8 bScanning;
    u8 NumOfChannels; // number of channels that the current step still has to scan: 1 or 0
    u8 LastScanChannel;
    u32 TickCount;
    WDEV *pwdev;
};

struct SCAN_CTRL {
    u8 ScanType, BssType;
    u8 Channel;     // channel that is being scanned; 0: the scan has no channel left
    u8 IsCancelled; // 1: the latest scan was cancelled before it visited all channels
    u8 SsidLen;
    char Ssid[SSID_LEN_MAX + 1];
    VSMP_TIMER ScanTimer;
    PARTIAL_SCAN PartialScan;
};

struct Scanning {
    SCAN_CTRL ScanCtrl;
    BSS_TABLE ScanTab;
    WDEV *ScanWdev;    // interface of the current or latest scan
    u32 ApScanRunning; // 1 from the request for a scan until the radio is back on its operating channel
    u32 LastScanTime;  // tick at which APMlmeScanReqAction last began a scan. Nothing reads this field
};
