// What a test has received: the chip's counters and the last frame's measurements, as the tool numbers them.
#pragma once

#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

int PQT_GetRxStatReport(VSMP_ADAPTER *, QaCall &);
