// The driver as a module: what loads it, and its parameters.
#pragma once

#include "ql_wifi/os/linux/types.h"

namespace kern {
struct Module;
}
extern const kern::Module ql5290_module;

// Module parameters, set before it loads.
extern const char *module_param_mac;  // "00:11:22:33:44:55", or empty
extern const char *module_param_mode; // read by nothing
