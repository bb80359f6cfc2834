// Calibrates the radio in the factory, and stores the results. This file also handles the reports of the firmware's RF
// test: recalibrations, radar pulses and spectrum captures.
#pragma once

#include "ql_wifi/mcu/cmd_rf_test.h"
#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

// QlATE_DCOC_Cal_Store_Proc() calibrates reception on the channels of the bands, and QlATE_DPD_Cal_Store_Proc()
// calibrates transmission. Both functions take seconds, and write the results to the calibration file. If the EEPROM
// image is in flash, the test-mode daemon has to write the results instead. For other EEPROM stores, both functions
// return an error.
enum : u32 { ATE_CAL_2G = 0, ATE_CAL_5G = 1 }; // values of "bands"; any other value selects both bands
Status QlATE_DCOC_Cal_Store_Proc(VSMP_ADAPTER *, u32 bands);
Status QlATE_DPD_Cal_Store_Proc(VSMP_ADAPTER *, u32 bands);
Status QlATE_PA_Trim_Proc(VSMP_ADAPTER *, const u32 words[4]);
// Starts the firmware's pre-calibration, whose results arrive later in events. cal_id: only logged. channel_group: 0
// for the groups in the mask 0x00ED, 1 for all groups.
Status QlATE_Pre_Cal_Proc(VSMP_ADAPTER *, u8 cal_id, u32 channel_group);

void QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *data, u32 len);
Status QL_ATESetCapWiFiSpectrum(VSMP_ADAPTER *, const ICAP_PARAM &);
// Requests the status of the spectrum capture, and waits for the firmware's report. If no report arrives, returns an
// error and passes on the previous report.
Status QL_ATEGetCapWiFiSpectrum(VSMP_ADAPTER *, ICAP_STATUS *);
