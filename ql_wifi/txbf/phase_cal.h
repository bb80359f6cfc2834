// Phases of implicit beamforming: what the chip's paths turn between sending and receiving. The firmware measures them
// in the factory, the EEPROM image keeps them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// The firmware's report. "group_l_m_h" is the part of the group that it is about, "kind" whether it measured or
// checked.
void iBFPhaseCalReport(VSMP_ADAPTER *, u8 group_l_m_h, u8 group, u8 sx2, u8 status, u8 kind, const u8 *record);

// TRUE: done. FALSE: there is no such group or update, a check failed, or the image took nothing.
enum : u8 { IBF_STORE_GROUP = 0, IBF_STORE_ALL = 1, IBF_CLEAR = 2, IBF_RELOAD = 3 };
int iBFPhaseCalE2PUpdate(VSMP_ADAPTER *, u8 group, u8 sx2, u8 type);
int iBFPhaseCalE2PInit(VSMP_ADAPTER *); // reloads, and forgets what failed
