// Declares the driver's kernel module and the parameters of the module.
#pragma once

#include "ql_wifi/os/linux/types.h"

namespace kern {
struct Module;
}
extern const kern::Module ql5290_module;

// Module parameters, which are set before the module is loaded.
extern const char *module_param_mac;  // MAC address of the card, such as "00:11:22:33:44:55", or empty
extern const char *module_param_mode; // accepted, but no code reads this parameter
