// Calibrations that a factory stores, and what the test mode makes of the firmware's RF-test reports.
#pragma once

#include "ql_wifi/mcu/cmd_rf_test.h"
#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

// A calibration of each channel group, into the flash or the file. Seconds.
enum : u32 { ATE_CAL_2G = 0, ATE_CAL_5G = 1 }; // others: both
[[nodiscard]] int QlATE_DCOC_Cal_Store_Proc(VSMP_ADAPTER *, u32 bands);
[[nodiscard]] int QlATE_DPD_Cal_Store_Proc(VSMP_ADAPTER *, u32 bands);
[[nodiscard]] int QlATE_PA_Trim_Proc(VSMP_ADAPTER *, const u32 words[4]);
[[nodiscard]] int QlATE_Pre_Cal_Proc(VSMP_ADAPTER *, u8 cal_id, u32 channel_group); // group 0 or 1

int QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *data, u32 len);
[[nodiscard]] int QL_ATESetCapWiFiSpectrum(VSMP_ADAPTER *, const ICAP_PARAM &);
[[nodiscard]] int QL_ATEGetCapWiFiSpectrum(VSMP_ADAPTER *,
                                           ICAP_STATUS *); // waits for the report. As it was, without one
