// Commands to the firmware: a capture of raw samples, and its samples as two text files. All sleep.
#pragma once

#include "ql_wifi/mcu/cmd_rf_test.h"

#include <span>

[[nodiscard]] int QlCmdWifiSpectrumParamSet(VSMP_ADAPTER *, const ICAP_PARAM &); // starts the capture
constexpr int CAPTURE_UNKNOWN = 2;                                               // the firmware did not say
[[nodiscard]] int QlCmdWifiSpectrumResultGet(VSMP_ADAPTER *);                    // 1: it still runs
[[nodiscard]] int QlCmdWifiSpectrumRawDataProc(VSMP_ADAPTER *);                  // 0: both files are written

// Of the command thread: one packet of samples, as the firmware reported it.
void ExtEventWifiSpectrumRawDataDumpHandler(VSMP_ADAPTER *, std::span<const u8> payload);
