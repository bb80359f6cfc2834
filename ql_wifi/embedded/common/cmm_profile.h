// The profile file: chosen, read and applied.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int VSMPReadParametersHook(VSMP_ADAPTER *); // 0, or the status that fails the open
