// What the firmware's events call of files that are still to come.
#pragma once

#include "ql_wifi/mcu/fw_event.h"

struct TR_ENTRY;

// mcu/fw_event_payload.h: beamforming status and TX-power reports
extern const std::span<const FW_EVENT_ROW> fw_event_payload_rows;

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
