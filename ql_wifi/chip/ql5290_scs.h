// Smart carrier sense: the receivers of band 0 turn to louder packets only, while false alarms keep them busy.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql5290_scs_defaults(VSMP_ADAPTER *);      // both bands' records; on for band 0
void ql5290_scs_begin(VSMP_ADAPTER *);         // the chip may still be as deaf as the last open left it
void ql5290_SmartCarrierSense(VSMP_ADAPTER *); // one pass, right after the half-second counters; registers only
void ql5290_SetSCS(VSMP_ADAPTER *, u8 band, u32 value); // 0 off, 1 on, above 500: the traffic threshold
