// Finds a network device by its name.
#pragma once

#include "platform/kernel/netdev.h"

using kern::netdev_get_by_name; // with a reference, for VsmpOSNetDeviceRefPut; null: there is none
