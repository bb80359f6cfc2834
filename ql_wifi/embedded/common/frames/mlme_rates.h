// An interface's rates: what its lists and settings make of its transmit settings.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void MlmeUpdateTxRatesWdev(VSMP_ADAPTER *, u8 is_link_up, WDEV *);
void MlmeUpdateHtTxRates(VSMP_ADAPTER *, u8 apidx); // a BSS, or a link from APCLI_IDX_BASE on
