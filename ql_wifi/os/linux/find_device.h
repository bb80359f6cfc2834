// Finds a network device by its name.
#pragma once

#include "platform/kernel/netdev.h"

// Returns the network device with this name, or null. The caller releases the device with VsmpOSNetDeviceRefPut.
using kern::netdev_get_by_name;
