// Commands to the firmware that capture raw I/Q samples of the receiver. The driver writes the samples to two text
// files. All functions except Get_Icap_WifiSpec_Capture_Node_Info() sleep.
#pragma once

#include "ql_wifi/mcu/cmd_rf_test.h"

#include <span>

// Returns the capture node: the point in the receiver where the chip takes samples.
u32 Get_Icap_WifiSpec_Capture_Node_Info(VSMP_ADAPTER *);
Status QlCmdWifiSpectrumParamSet(VSMP_ADAPTER *, const ICAP_PARAM &); // starts the capture
// QlCmdWifiSpectrumResultGet() returns this value if the firmware did not read or write a register.
constexpr int CAPTURE_UNKNOWN = 2;
// Returns 1 while the capture is running. After the end of the capture, switches the capture off and returns 0. Returns
// CAPTURE_UNKNOWN if the firmware did not read or write a register.
[[nodiscard]] int QlCmdWifiSpectrumResultGet(VSMP_ADAPTER *);
// Requests the samples, and waits until they are in the files. Returns 0 if both files were written.
[[nodiscard]] int QlCmdWifiSpectrumRawDataProc(VSMP_ADAPTER *);

// Writes a packet of samples from the firmware to the files. Called by the internal command thread.
void ExtEventWifiSpectrumRawDataDumpHandler(VSMP_ADAPTER *, std::span<const u8> payload);
