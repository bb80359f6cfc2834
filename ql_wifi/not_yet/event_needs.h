// What the firmware's events call of files that are still to come.
#pragma once

#include "ql_wifi/mcu/fw_event.h"

struct RLM_CAL_CACHE;
struct TR_ENTRY;
struct WDEV;

// mcu/fw_event_payload.h: beamforming status and TX-power reports
extern const std::span<const FW_EVENT_ROW> fw_event_payload_rows;

// hw_ctrl/hw_ctrl_cmd.h: requests of the hardware-control thread
int VSMP_SET_THERMAL_RADIO_OFF(VSMP_ADAPTER *);
int HW_SET_RTS_THLD(VSMP_ADAPTER *, WDEV *, u8 pkt_thld, u32 len_thld);

// hw_ctrl/rlm_cal_cache.h: 1 stored, 0 not
int RlmCalCacheTxLpfInfo(RLM_CAL_CACHE *, const void *data, u32 len);
int RlmCalCacheTxIqInfo(RLM_CAL_CACHE *, const void *data, u32 len);
int RlmCalCacheTxDcInfo(RLM_CAL_CACHE *, const void *data, u32 len);
int RlmCalCacheRxFiInfo(RLM_CAL_CACHE *, const void *data, u32 len);
int RlmCalCacheRxFdInfo(RLM_CAL_CACHE *, const void *data, u32 len);

// embedded/ap/ap_dfs.h
void WrapDfsRddReportHandle(VSMP_ADAPTER *, u8 detector);
void DfsCacEndHandle(VSMP_ADAPTER *, u8 event);
void ChannelSwitchingCountDownProc(VSMP_ADAPTER *);

// embedded/ap/ap_data.h
void VSMP_BASetup(VSMP_ADAPTER *, TR_ENTRY *, u8 user_priority);

// embedded/common/wmm_tuning.h
void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32 threshold);

// test_mode/ate_cal.h
int QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *data, u32 len);
