// Handles the ioctls of the driver's network devices: wireless extensions, and private commands (iwpriv).
#pragma once

#include "ql_wifi/os/linux/types.h"

// Handlers of the wireless extensions, for the driver's network devices in access-point mode.
extern const kern::WirelessHandlers vs54xx_ap_iw_handler_def;

// Returns 0, a negative error code, or the positive code that a handler returned.
int vs54xx_ap_ioctl(NetDevice *, iwreq *, int cmd);
