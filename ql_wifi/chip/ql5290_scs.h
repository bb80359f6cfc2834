// Smart carrier sense: while false alarms keep the receivers of band 0 busy, they take stronger signals only.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql5290_scs_set_defaults(VSMP_ADAPTER *); // both bands' records; on for band 0
// Writes the thresholds of SCSCtrl[0] to the receivers of band 0. An open calls it, too: the chip has kept the
// thresholds of the last run.
void ql5290_scs_write_thresholds(VSMP_ADAPTER *);
void ql5290_SmartCarrierSense(VSMP_ADAPTER *); // one pass, right after the half-second counters; registers only
void ql5290_SetSCS(VSMP_ADAPTER *, u8 band, u32 value); // 0 off, 1 on, above 500: the traffic threshold
