// Commands to the firmware that capture raw I/Q samples of the receiver. The driver writes the samples to two text
// files. All functions except Get_Icap_WifiSpec_Capture_Node_Info() sleep.
#pragma once

#include "ql_wifi/mcu/cmd_rf_test.h"

#include <span>

// Returns the capture node: the point in the receiver where the chip takes samples.
u32 Get_Icap_WifiSpec_Capture_Node_Info(VSMP_ADAPTER *);
Status QlCmdWifiSpectrumParamSet(VSMP_ADAPTER *, const ICAP_PARAM &); // starts the capture
enum CAPTURE_STATE : u8 {
    CAPTURE_ENDED = 0,
    CAPTURE_RUNS = 1,
    CAPTURE_UNKNOWN = 2, // the firmware did not read or write a register: the capture may still be running
};
// Returns the state of the capture. If the capture has ended, also switches capturing off in the chip.
[[nodiscard]] CAPTURE_STATE QlCmdWifiSpectrumResultGet(VSMP_ADAPTER *);
// Requests the samples, and waits until they are in the two text files. Fails if a file could not be written.
Status QlCmdWifiSpectrumRawDataProc(VSMP_ADAPTER *);

// Writes a packet of I/Q samples from the firmware to the two text files. Called by the internal command thread.
void ExtEventWifiSpectrumRawDataDumpHandler(VSMP_ADAPTER *, std::span<const u8> payload);
