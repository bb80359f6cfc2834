// The additional BSSs as network devices.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void VS54xx_MBSS_Init(VSMP_ADAPTER *);
void VS54xx_MBSS_Remove(VSMP_ADAPTER *);
