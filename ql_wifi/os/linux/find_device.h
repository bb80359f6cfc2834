// Finds a network device by its name.
#pragma once

#include "platform/kernel/netdev.h"

using kern::netdev_get_by_name; // null: not found. The caller releases the device with VsmpOSNetDeviceRefPut
