// What the test mode makes of the firmware's RF-test reports.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *data, u32 len);
