// Handles the ioctls of the driver's network devices: wireless extensions, and private commands (iwpriv).
#pragma once

#include "ql_wifi/os/linux/types.h"

struct IOCTL_REQ_DATA;

// Handlers of the wireless extensions, for the driver's network devices in access-point mode.
extern const kern::WirelessHandlers vs54xx_ap_iw_handler_def;

// Returns 0, a negative error code, or the positive code that a handler returned.
int vs54xx_ap_ioctl(NetDevice *, iwreq *, int cmd);

// Copies the text without its terminator to the request's user buffer. Cuts off what doesn't fit into the buffer.
void AP_E2PROM_IOCTL_PostCtrl(IOCTL_REQ_DATA *, const char *text);
int VsPrivIoctlSetVal(); // returns the number of the private ioctl "set"
