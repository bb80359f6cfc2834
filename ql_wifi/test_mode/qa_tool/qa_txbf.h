// Functions for the beamforming commands of both older and newer factory tools.
#pragma once

#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

// Kinds of beamforming reports from the firmware.
enum : u8 { BF_REPORT_TAG = 16, BF_REPORT_DATA = 17, BF_REPORT_PHASES = 21 };

// Calls "ask", the handler of a private command, and waits for the firmware's report of this kind, up to
// ATECtrl.WaitTime. subcarrier: only for BF_REPORT_DATA. Returns PQT_STATUS_OK when the report is in ATECtrl.BfReport.
// Works only during a test.
int request_bf_report(VSMP_ADAPTER *, u8 kind, u16 subcarrier, bool (*ask)(VSMP_ADAPTER *, char *text), char *text);

// Reads the next parameters of the request, and writes them to "text" as "0a:1bc:...". widths: for each parameter a
// digit, 2 or 3, which is the minimum number of hexadecimal digits.
void read_request_as_hex_text(std::span<char> text, QaCall &, const char *widths);
