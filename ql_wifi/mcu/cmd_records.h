// What the firmware knows of own addresses, BSSs and stations. Each returns 0 or a status; all wait for the answer.
#pragma once

#include "ql_wifi/records/chip.h"

int CmdExtStaRecUpdate(VSMP_ADAPTER *, STA_REC_CFG); // the firmware's own status
int CmdExtStaRecBaUpdate(VSMP_ADAPTER *, STA_REC_BA_CFG);
int CmdExtBssInfoUpdate(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
int CmdExtDevInfoUpdate(VSMP_ADAPTER *, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features);
