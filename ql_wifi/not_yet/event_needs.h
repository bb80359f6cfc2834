// What the firmware's events call of files that are still to come.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct TR_ENTRY;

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
