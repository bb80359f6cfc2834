// Scanning for other networks: a channel after the other, and always back to the own one.
#pragma once

#include "ql_wifi/records/scan.h"

void PartialScanInit(VSMP_ADAPTER *); // one channel with each request, from the first one on

// True: another interface scans by parts, and its next part would replace this one's scan.
bool is_other_partial_scan_running(const VSMP_ADAPTER *, const WDEV *);

// Scans ScanCtrl.Channel; 0 ends the scan. No interface: the main one.
void ScanNextChannel(VSMP_ADAPTER *, u8 op_mode, WDEV *);
int scan_ch_restore(VSMP_ADAPTER *, u8 op_mode, WDEV *); // back to the channel, beacons on
void return_to_operating_channel(VSMP_ADAPTER *,
                                 u8 band); // ends a visit: back to the channel and width on which the radio serves
int scan_active(VSMP_ADAPTER *, u8 scan_type, WDEV *); // a probe request; FALSE: no memory

u8 FindScanChannel(VSMP_ADAPTER *, u8 channel); // the next one, 0: none is left
u8 FindPartialScanChannel(VSMP_ADAPTER *);
int ScanRunning(const VSMP_ADAPTER *); // TRUE from the request for a scan to the return to the own channel
