// The driver's records of own MAC addresses, BSSs and stations. The functions WifiSys*() change a record and the list
// of such records. Some also return a snapshot of the record, for the firmware.
#pragma once

#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/records/adapter.h"

void WifiSysUpdateDevInfo(VSMP_ADAPTER *, WDEV *, u8 active, WIFISYS_DEV_INFO *snapshot);
// Adds an active BSS record to the list, or removes an inactive one and clears it. The snapshot contains the values
// before this change.
void WifiSysUpdateBssInfo(VSMP_ADAPTER *, WDEV *, BSS_INFO_ARGUMENT *snapshot);

// WifiSysAddStaRec() adds a station's record to the list, or changes the record if it is already there.
// WifiSysUpdateStaRec() does the same, but removes the record if the new state is STA_REC_STATE_DISCONNECT. Both
// functions ignore the owner and the list link in "values".
void WifiSysUpdateStaRec(VSMP_ADAPTER *, TR_ENTRY *, const WIFISYS_STA_REC &values);
void WifiSysAddStaRec(VSMP_ADAPTER *, TR_ENTRY *, const WIFISYS_STA_REC &values);
void WifiSysDelStaRec(VSMP_ADAPTER *, TR_ENTRY *);

// BSS_IDENTITY: elements that the firmware gets for each new BSS. STA_IDENTITY: elements that it gets for each new
// station.
constexpr u32 BSS_IDENTITY = BSS_INFO_OWN_MAC | BSS_INFO_BASIC | BSS_INFO_RF_CH;
constexpr u32 STA_IDENTITY = STA_REC_BASIC | STA_REC_MODE_FLAGS;

inline u32 rate_and_amsdu_features(const CHIP_CAP &cap)
{
    return (cap.hw_amsdu == 1 ? STA_REC_AMSDU : 0u) | (cap.fw_rate_adapt == 1 ? STA_REC_RA_COMM_CFG : 0u);
}

inline bool is_wdev_beamforming_enabled(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return (pAd->CommonCfg.ETxBfEnCond == 1 || pAd->CommonCfg.ITxBfEn) && HcIsBfCapSupport(wdev);
}

inline TR_ENTRY &tr_entry_of(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return pAd->MacTab.tr_entry[entry->tr_tb_idx];
}
