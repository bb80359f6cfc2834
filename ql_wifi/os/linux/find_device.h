// Finds a network device by its name.
#pragma once

#include "platform/kernel/netdev.h"

// returns null if no device has this name. The caller releases the device with VsmpOSNetDeviceRefPut
using kern::netdev_get_by_name;
