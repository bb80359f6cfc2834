// Stored calibration, given back to the chip for the channel it goes to. Only flash and bin stores hold any.
#pragma once

#include "ql_wifi/mcu/cmd_calibration.h"
#include "ql_wifi/records/adapter.h"

void ql5290_apply_cal_data(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);

// One 80 MHz segment of it: its centre, and whether it is the secondary one. Narrower channels have centre 0.
void ql5290_apply_dcoc(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 segment_centre, u8 is_secondary);
void ql5290_apply_dpd(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 segment_centre, u8 is_secondary);
int ql5290_dpd_check_illegal(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 segment_centre); // 1: nothing is stored

// The 80 MHz halves of a 160 MHz channel. FALSE, and both 199, when there is no such channel.
int find_both_central_for_bw160(u8 control_channel, u8 centre, u8 *primary, u8 *secondary);

// The channels that have a record of each kind, in the order of the records.
std::span<const u16> dcoc_frequencies();
std::span<const u16> dpd_frequencies();

void ShowDCOCData(VSMP_ADAPTER *, const DCOC_RESULT *);
void ShowDPDData(VSMP_ADAPTER *, const DPD_RESULT *);
