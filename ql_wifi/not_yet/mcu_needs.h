// What the firmware's commands and the data of its events call of files that are still to come.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// embedded/ap/ap_dfs.h
void DfsSetScanRunning(VSMP_ADAPTER *, u8 running);

// embedded/common/tx_power_cfg.h
u8 TxPowerGetChBand(u8 band, u8 central_channel); // 1: 5 GHz

// embedded/common/spectrum_cfg.h
u32 Get_Icap_WifiSpec_Capture_Node_Info(VSMP_ADAPTER *);

// test_mode/ate.h
u32 QlATEGetTxPwrGroup(u8 channel, u8 channel_band, u8 antenna); // offset in the EEPROM image, or 0
void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *payload, u32 length);

// txbf: each gets the record of its kind, whole
void TxBfProfileTagPrint(VSMP_ADAPTER *, u8 with_tag2, const u8 *tags);
void TxBfProfileDataPrint(VSMP_ADAPTER *, u16 subcarrier, const u8 *data);
void TxBfProfilePnPrint(u8 bw, const u8 *pn);
void TxBfProfileMemAllocMap(const u8 *map);
void StaRecBfRead(VSMP_ADAPTER *, const u8 *record);
void iBFPhaseCalReport(VSMP_ADAPTER *, u8 group_l_m_h, u8 group, u8 sx2, u8 status, u8 kind, const u8 *record);
