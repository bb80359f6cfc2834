// What the beamforming commands of both generations of tools share.
#pragma once

#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

enum : u8 { BF_REPORT_TAG = 16, BF_REPORT_DATA = 17, BF_REPORT_PHASES = 21 }; // kinds

// Gives the question, a private command, and waits. 0: the report lies in ATECtrl.BfReport. Only in a test.
int request_bf_report(VSMP_ADAPTER *, u8 kind, u16 subcarrier, int (*ask)(VSMP_ADAPTER *, char *text), char *text);

// The next parameters as "0a:1bc:...": a digit of "widths" for each tells how many it has at least.
void format_hex_values(std::span<char> text, QaCall &, const char *widths);
