// Assigns units of the chip to the bands: own MAC addresses, WMM sets, management queues, the engines for beamforming
// and MU-MIMO, and packet traffic arbitration (PTA). If both bands run, the firmware receives each assignment.
#pragma once

#include "ql_wifi/records/hdev.h"

void RcUpdateBandCtrl(HDEV_CFG *); // sends the assignments of all units; if only one band runs, sends an empty list
void RcUpdateRepeaterEntry(const HDEV_OBJ *, u8 cli_idx);
void RcUpdateWmmEntry(HDEV_OBJ *, u8 wmm_idx); // also stores the interface's WMM set
