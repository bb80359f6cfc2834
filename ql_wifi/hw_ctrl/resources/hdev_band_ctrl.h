// Assigns units of the chip to the bands: own MAC addresses, WMM sets, management queues, the engines for beamforming
// and MU-MIMO, and packet traffic arbitration (PTA). If both bands run, the firmware receives each assignment.
#pragma once

#include "ql_wifi/records/hdev.h"

// RcUpdateBandCtrl() sends the firmware the band of every own MAC address, queue and engine. If only one band runs, it
// sends an empty list. The other functions send the band of one repeater client or one WMM set.
void RcUpdateBandCtrl(HDEV_CFG *);
void RcUpdateRepeaterEntry(const HDEV_OBJ *, u8 cli_idx);
void RcUpdateWmmEntry(HDEV_OBJ *, u8 wmm_idx); // also stores the interface's WMM set
