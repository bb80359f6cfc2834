// Bursts of the best-effort queue, by what the others have to send.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32 threshold);
