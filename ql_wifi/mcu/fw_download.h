// ROM patch and firmware: downloaded at an open, stopped at a close.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int NICLoadRomPatch(VSMP_ADAPTER *); // 0 or a status
int NICLoadFirmware(VSMP_ADAPTER *); // 0 or a status
void NICEraseFirmware(VSMP_ADAPTER *);
void NICRestartFirmware(VSMP_ADAPTER *); // back to its ROM code
