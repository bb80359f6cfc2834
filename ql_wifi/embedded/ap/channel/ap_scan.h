// Surveys that the access point makes: they leave its channel, so its beacons rest meanwhile.
#pragma once

#include "ql_wifi/records/mlme.h"
#include "ql_wifi/records/scan.h"

struct SURVEY_SSID {
    u32 Length; // 1 to 32: that network; else all
    char Ssid[SSID_LEN_MAX];
};

// With choose_channel 1 the survey also measures the channels, and the access point moves to the best one.
// FALSE: it can't begin.
int ApSiteSurvey(VSMP_ADAPTER *, const SURVEY_SSID *or_null, u8 scan_type, u8 choose_channel);
int ApSiteSurvey_by_wdev(VSMP_ADAPTER *, const SURVEY_SSID *or_null, u8 scan_type, u8 choose_channel, WDEV *);
bool is_scanning_band_of(VSMP_ADAPTER *, const WDEV *);
// Before the access point moves or stops: brings the radio back, so that its stations hear of it. May sleep.
// A survey of another radio than the interface's goes on.
void ApCancelScanAndWait(VSMP_ADAPTER *, const WDEV *);
// The same, but queued, and for any context. false: no survey of this radio runs.
bool ApCancelScan(VSMP_ADAPTER *, const WDEV *);

// Actions of the sync machine.
void APMlmeScanReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APScanTimeoutAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APScanCnclAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void APInvalidStateWhenScan(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);

void APScanTimeout(void *, void *context, void *, void *timer);
