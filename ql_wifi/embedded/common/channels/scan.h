// Scans for other networks. The radio visits one channel after the other, and then returns to its operating channel.
// ap_scan.h contains the functions that request and cancel a scan.
#pragma once

#include "ql_wifi/records/scan.h"

void PartialScanInit(VSMP_ADAPTER *); // Ends a partial scan. The next partial scan begins with the first channel.

// True: another interface runs a partial scan. A scan for this interface would then cover only one channel.
bool is_other_partial_scan_running(const VSMP_ADAPTER *, const WDEV *);

// Tunes the radio to ScanCtrl.Channel and, unless the scan of this channel is passive, sends probe requests. If
// ScanCtrl.Channel is 0, ends the scan. wdev: null stands for the first BSS.
void ScanNextChannel(VSMP_ADAPTER *, u8 op_mode, WDEV *);
// Ends a scan: returns to the operating channel and enables beacons. If the scan was for a channel selection, restarts
// the band on the best channel instead.
void scan_ch_restore(VSMP_ADAPTER *, u8 op_mode, WDEV *);
// Ends an off-channel period: returns the radio to its operating channel and width.
void return_to_operating_channel(VSMP_ADAPTER *, u8 band);
bool scan_active(VSMP_ADAPTER *, u8 scan_type, WDEV *); // sends a probe request; false: no memory

// Returns the channel to scan after "channel", or 0 if no channel is left. For channel 0, returns the first channel to
// scan.
u8 FindScanChannel(VSMP_ADAPTER *, u8 channel);
u8 FindPartialScanChannel(VSMP_ADAPTER *);
// true from the request for a scan until the radio is back on its operating channel.
bool ScanRunning(const VSMP_ADAPTER *);
