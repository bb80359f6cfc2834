// Smart carrier sense: when noise causes many false detections on band 0, the receivers of this band ignore weaker
// signals.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql5290_scs_set_defaults(VSMP_ADAPTER *); // sets the defaults of both bands: on for band 0, off for band 1
// Writes the thresholds of SCSCtrl[0] to the receivers of band 0. Each open of the card calls this function, because
// the chip may still have the thresholds from before the card was closed.
void ql5290_scs_write_thresholds(VSMP_ADAPTER *);
// Adjusts the carrier-sense thresholds of the receivers. Called every 500 ms, after the MIB counters were read.
void ql5290_SmartCarrierSense(VSMP_ADAPTER *);
// value: 0 switches smart carrier sense off, and 1 switches it on. A value above 500 becomes the new TrafficThreshold,
// which is only printed. Other values are ignored.
void ql5290_SetSCS(VSMP_ADAPTER *, u8 band, u32 value);
