// MAC operations that the firmware performs. The driver describes peers, BSSs and settings, and the firmware writes the
// chip's tables. Most of these functions wait for the firmware's response, so only threads may call them.
#pragma once

#include "ql_wifi/records/adapter.h"

// --- devices, BSSs and stations ----------------------------------------------------------------------------------
Status QlAsicSetDevMacByFw(VSMP_ADAPTER *, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features);
Status QlAsicSetBssidByFw(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
Status QlAsicSetStaRecByFw(VSMP_ADAPTER *, STA_REC_CFG); // returns the firmware's status
Status QlAsicUpdateStaRecBaByFw(VSMP_ADAPTER *, STA_REC_BA_CFG);

// --- the station table ---------------------------------------------------------------------------------------------
Status QlAsicUpdateRxWCIDTableByFw(VSMP_ADAPTER *, WCID_TABLE_INFO);
Status QlAsicDelWcidTabByFw(VSMP_ADAPTER *, u8 wcid); // WCID_NONE: deletes all entries
Status QlAsicSetWcidAAD_OMByFw(VSMP_ADAPTER *, u8 wcid, u8 on);
void QlAsicUpdateBASessionByFw(VSMP_ADAPTER *, BA_CTRL);
Status QlAsicAddRemoveKeyTabByFw(VSMP_ADAPTER *, const SEC_KEY_REQUEST *);
void QlAsicSetSMPSByFw(VSMP_ADAPTER *, u8 wcid, u8 smps);
// vht: four bytes with the settings for LDPC, dynamic bandwidth, VHT and TXOP power save
void update_wtbl_vht_info(VSMP_ADAPTER *, u8 wcid, const u8 *vht);
// Tests one element (tag) of a station table entry. action 0: sends the element with all bytes 0; 1: sends it with all
// bytes 1; 2: reads the element. For WtblRawDataRw, 0 only clears the entry's AAD_OM bit, and 1 only sets it.
Status ql_wtbltlv_debug(VSMP_ADAPTER *, u8 wcid, u8 tag, u8 action);

// --- MAC settings ----------------------------------------------------------------------------------------------------
Status QlAsicUpdateProtectByFw(VSMP_ADAPTER *, const PROTECT_CFG *);
Status QlAsicUpdateRtsThldByFw(VSMP_ADAPTER *, WDEV *, u8 pkt_thld, u32 len_thld);
Status QlAsicSetDbdcCtrlByFw(VSMP_ADAPTER *, DBDC_BAND_CTRL *);
// Asks the firmware for the band of each BSS, each repeater client and each shared unit of the chip.
Status QlAsicGetDbdcCtrlByFw(VSMP_ADAPTER *, DBDC_BAND_CTRL *);
bool QlAsicGetTsfTimeByFirmware(VSMP_ADAPTER *, u32 *high, u32 *low, u8 hw_bssid);
Status QlAsicSetMacTxRxByFw(VSMP_ADAPTER *, int path, u8 enable, u8 band);
Status QlSetTmrCRByFw(VSMP_ADAPTER *, u8 role, u8 band);
void QlAsicAutoBATrigger(VSMP_ADAPTER *, u8 enable, u32 timeout_ms);

// --- additional own MAC addresses for repeater clients --------------------------------------------------------------
Status QlAsicSetReptFuncEnableByFw(VSMP_ADAPTER *, u8 enable);
Status QlAsicInsertRepeaterEntryByFw(VSMP_ADAPTER *, u8 cli_idx, const u8 *addr);
Status QlAsicRemoveRepeaterEntryByFw(VSMP_ADAPTER *, u8 cli_idx);
Status QlAsicInsertRepeaterRootEntryByFw(VSMP_ADAPTER *, u8 muar_pair, const u8 *addr, u8 rept_idx);
