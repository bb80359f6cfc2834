// Functions for the beamforming commands of both older and newer factory tools.
#pragma once

#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

// Kinds of beamforming reports from the firmware.
enum : u8 { BF_REPORT_TAG = 16, BF_REPORT_DATA = 17, BF_REPORT_PHASES = 21 };

// Calls "ask", the handler of a private command, and waits for the firmware's report of this kind. Returns 0 when the
// report is in ATECtrl.BfReport. Works only during a test.
int request_bf_report(VSMP_ADAPTER *, u8 kind, u16 subcarrier, int (*ask)(VSMP_ADAPTER *, char *text), char *text);

// Writes the next parameters to "text" as "0a:1bc:...". widths: a digit for each parameter, 2 or 3, its minimum number
// of hexadecimal digits.
void format_hex_values(std::span<char> text, QaCall &, const char *widths);
