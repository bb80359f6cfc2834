// Is the DMA engine idle, or stuck?
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void QLPciPollTxRxEmpty(VSMP_ADAPTER *);
