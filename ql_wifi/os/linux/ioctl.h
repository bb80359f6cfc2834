// What user space asks of the driver's network devices.
#pragma once

#include "ql_wifi/os/linux/types.h"

extern const kern::WirelessHandlers vs54xx_ap_iw_handler_def; // every device carries it

int vs54xx_ap_ioctl(NetDevice *, iwreq *, int cmd); // 0 or negative; a handler's own positive code as it is
