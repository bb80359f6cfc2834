// Commands to the firmware: capture raw I/Q samples of the receiver, and write them to two text files. All functions
// sleep.
#pragma once

#include "ql_wifi/mcu/cmd_rf_test.h"

#include <span>

[[nodiscard]] int QlCmdWifiSpectrumParamSet(VSMP_ADAPTER *, const ICAP_PARAM &); // starts the capture
constexpr int CAPTURE_UNKNOWN = 2; // QlCmdWifiSpectrumResultGet(): the firmware did not answer
// Returns 1 while the capture is running, 0 after its end, or CAPTURE_UNKNOWN.
[[nodiscard]] int QlCmdWifiSpectrumResultGet(VSMP_ADAPTER *);
[[nodiscard]] int QlCmdWifiSpectrumRawDataProc(VSMP_ADAPTER *); // returns 0 if both files were written

// Called by the command thread. Writes a packet of samples, as the firmware reported it, to the files.
void ExtEventWifiSpectrumRawDataDumpHandler(VSMP_ADAPTER *, std::span<const u8> payload);
