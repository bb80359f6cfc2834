// Scans by the access point. The radio leaves its operating channel for a scan, so the band's BSSs send no beacons
// meanwhile.
#pragma once

#include "ql_wifi/records/mlme.h"
#include "ql_wifi/records/scan.h"

struct SURVEY_SSID {
    // 1 to 32: the scan searches only for the network with this SSID. Other values: the scan searches for all networks.
    u32 Length;
    char Ssid[SSID_LEN_MAX];
};

// Start a scan, and return false if none can begin now. With choose_channel 1, the scan also measures the channels, and
// the access point then switches to the best one, unless a client link needs the present channel. scan_type: SCAN_*
bool ApSiteSurvey(VSMP_ADAPTER *, const SURVEY_SSID *or_null, u8 scan_type, u8 choose_channel);
bool ApSiteSurvey_by_wdev(VSMP_ADAPTER *, const SURVEY_SSID *or_null, u8 scan_type, u8 choose_channel, WDEV *);
bool is_scanning_band_of(VSMP_ADAPTER *, const WDEV *);
// Cancels a scan of the interface's band, and waits until the radio is back on the operating channel, 1 s at most.
// Called before the band switches its channel or stops, so that its stations receive the announcement. Scans of the
// other band continue. Does nothing in the management task, which runs the scan itself. May sleep.
void ApCancelScanAndWait(VSMP_ADAPTER *, const WDEV *);
// Requests the end of a scan of the interface's band, and does not wait. May be called in any context. Returns false if
// no scan of this band runs.
bool ApCancelScan(VSMP_ADAPTER *, const WDEV *);

// Handlers of AP_SYNC_STATE_MACHINE.
void APMlmeScanReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APScanTimeoutAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APScanCnclAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APInvalidStateWhenScan(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);

void APScanTimeout(void *, void *context, void *, void *timer);
