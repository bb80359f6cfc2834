// Unscheduled power save delivery.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void UAPSD_Init(VSMP_ADAPTER *);
