// Parameters of the driver's kernel module. They are set before the module is loaded.
#pragma once

inline const char *module_param_mac = "";  // MAC address of the card, such as "00:11:22:33:44:55", or empty
inline const char *module_param_mode = ""; // accepted, but no code reads this parameter
