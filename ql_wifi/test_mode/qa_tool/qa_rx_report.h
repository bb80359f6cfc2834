// Receive statistics for the factory tool: counters of the chip, and measurements of the last received frame.
#pragma once

#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

int PQT_GetRxStatReport(VSMP_ADAPTER *, QaCall &);
