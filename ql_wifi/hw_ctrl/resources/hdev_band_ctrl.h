// Tells the chip which of its units serves which band: own-MACs, WMM sets, management queues, engines.
#pragma once

#include "ql_wifi/records/hdev.h"

void RcUpdateBandCtrl(HDEV_CFG *); // the whole list
void RcUpdateRepeaterEntry(const HDEV_OBJ *, u8 cli_idx);
void RcUpdateWmmEntry(HDEV_OBJ *, u8 wmm_idx); // the interface has that set from now on
