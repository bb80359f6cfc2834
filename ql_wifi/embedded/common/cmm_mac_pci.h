// Beacons by way of the host interface, and the rings' monitors.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void VSMPHandlePreTBTTInterrupt(VSMP_ADAPTER *);
