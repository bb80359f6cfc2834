// Access parameters: those of an interface, and what holds where none are configured.
#pragma once

#include "ql_wifi/records/adapter.h"

void set_default_ap_edca_param(EDCA_SET *);
void set_default_sta_edca_param(EDCA_SET *);

inline EDCA_SET *ap_edca_of(VSMP_ADAPTER *pAd, const WDEV *wdev) // one that doesn't exist is set 0
{
    return &pAd->CommonCfg.APEdcaParm[wdev->EdcaIdx < WMM_SET_NUM ? wdev->EdcaIdx : 0];
}
