// Restores stored calibration results to the chip when it switches to another channel: DCOC for the receiver, DPD for
// the transmitter. Results are stored only if the EEPROM image comes from flash or from a file.
#pragma once

#include "ql_wifi/mcu/cmd_calibration.h"
#include "ql_wifi/records/adapter.h"

void ql5290_apply_cal_data(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);

// ql5290_apply_dcoc restores the DCOC result and ql5290_apply_dpd the DPD result of a channel. For a 160 or 80+80 MHz
// channel, each call restores the result of one 80 MHz segment. is_secondary: 1 for the secondary segment. For narrower
// channels, segment_centre and is_secondary are 0.
void ql5290_apply_dcoc(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 segment_centre, u8 is_secondary);
void ql5290_apply_dpd(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 segment_centre, u8 is_secondary);
// Returns true if a 5 GHz channel has an unusual centre frequency, for which no DPD result can be stored.
bool ql5290_dpd_check_illegal(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 segment_centre);

// Finds the centre channels of the primary and the secondary 80 MHz segment of a 160 MHz channel. If "centre" is not
// the centre of a 160 MHz channel, returns false and sets both to 199.
bool find_both_central_for_bw160(u8 control_channel, u8 centre, u8 *primary, u8 *secondary);

// Return the frequencies in MHz for which DCOC and DPD results are stored, in the order of the results.
std::span<const u16> dcoc_frequencies();
std::span<const u16> dpd_frequencies();

void ShowDCOCData(VSMP_ADAPTER *, const DCOC_RESULT *);
void ShowDPDData(VSMP_ADAPTER *, const DPD_RESULT *);
