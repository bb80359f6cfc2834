#include "ql_wifi/embedded/ap/stations/ap_sync.h"

void APSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
void ApSiteSurvey_by_wdev(VSMP_ADAPTER *, const NDIS_802_11_SSID *, u8, u8, WDEV *) {}
