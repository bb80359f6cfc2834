// Calibrations whose results a factory stores in a file or in the flash, and reports of the firmware's RF test:
// recalibrations, radar pulses and spectrum captures.
#pragma once

#include "ql_wifi/mcu/cmd_rf_test.h"
#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

// QlATE_DCOC_Cal_Store_Proc() calibrates reception and QlATE_DPD_Cal_Store_Proc() transmission on the channels of the
// bands, which takes seconds. They write the results to the calibration file. If the EEPROM image is in flash, the
// board's own tool has to write the results.
enum : u32 { ATE_CAL_2G = 0, ATE_CAL_5G = 1 }; // other values: both bands
[[nodiscard]] int QlATE_DCOC_Cal_Store_Proc(VSMP_ADAPTER *, u32 bands);
[[nodiscard]] int QlATE_DPD_Cal_Store_Proc(VSMP_ADAPTER *, u32 bands);
[[nodiscard]] int QlATE_PA_Trim_Proc(VSMP_ADAPTER *, const u32 words[4]);
[[nodiscard]] int QlATE_Pre_Cal_Proc(VSMP_ADAPTER *, u8 cal_id, u32 channel_group); // channel_group: 0 or 1

int QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *data, u32 len);
[[nodiscard]] int QL_ATESetCapWiFiSpectrum(VSMP_ADAPTER *, const ICAP_PARAM &);
// Waits for the firmware's report on the spectrum capture. If none arrives, returns an error and the last report.
[[nodiscard]] int QL_ATEGetCapWiFiSpectrum(VSMP_ADAPTER *, ICAP_STATUS *);
