// Probes, beacons of others, and scans.
#pragma once

#include "ql_wifi/records/state_machine.h"

struct NDIS_802_11_SSID;
struct WDEV;

void APSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

// Asks for a scan. Without an SSID: whoever answers.
void ApSiteSurvey_by_wdev(VSMP_ADAPTER *, const NDIS_802_11_SSID *, u8 scan_type, u8 channel_selection, WDEV *);
