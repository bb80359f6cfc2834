// Which driver is this, and which firmware does it bring?
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

inline constexpr char DRIVER_VERSION[] = "4.4.1.2";
void log_firmware_versions(VSMP_ADAPTER *); // of the firmware images that are at hand
