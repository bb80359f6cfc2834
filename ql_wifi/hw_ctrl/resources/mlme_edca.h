// EDCA parameters for channel access: the defaults, and the set that an interface uses.
#pragma once

#include "ql_wifi/records/adapter.h"

void set_default_ap_edca_param(EDCA_SET *);
void set_default_sta_edca_param(EDCA_SET *);

inline EDCA_SET *ap_edca_set_of(VSMP_ADAPTER *pAd, const WDEV *wdev) // returns set 0 if EdcaIdx is out of range
{
    return &pAd->CommonCfg.APEdcaParm[wdev->EdcaIdx < WMM_SET_NUM ? wdev->EdcaIdx : 0];
}
