// Airtime fairness.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vow_init(VSMP_ADAPTER *);
