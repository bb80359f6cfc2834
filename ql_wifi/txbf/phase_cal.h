// Phase calibration for implicit beamforming: by how much the phase differs between the chip's transmit and receive
// paths. The firmware measures the phases in the factory, and the EEPROM image stores them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Handles the firmware's report on a channel group. group_l_m_h: part of the group (low, middle or high). kind: whether
// the firmware measured or verified the phases.
void iBFPhaseCalReport(VSMP_ADAPTER *, u8 group_l_m_h, u8 group, u8 sx2, u8 status, u8 kind, const u8 *record);

// iBFPhaseCalE2PUpdate and iBFPhaseCalE2PInit return true if they have succeeded. False: the group or type is unknown,
// a verification has failed, or the phases can't be read from the EEPROM or stored there.
enum : u8 { IBF_STORE_GROUP = 0, IBF_STORE_ALL = 1, IBF_CLEAR = 2, IBF_RELOAD = 3 };
bool iBFPhaseCalE2PUpdate(VSMP_ADAPTER *, u8 group, u8 sx2, u8 type);
// Reads the phases from the EEPROM, and clears the results of all verifications.
bool iBFPhaseCalE2PInit(VSMP_ADAPTER *);
