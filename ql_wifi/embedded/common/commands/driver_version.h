// Version of the driver, and of the firmware images that it contains.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

inline constexpr char DRIVER_VERSION[] = "4.4.1.2";
void log_firmware_versions(VSMP_ADAPTER *); // logs version and build time of each firmware image
