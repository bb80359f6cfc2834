// The baseband and the radio behind it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int NICInitBBP(VSMP_ADAPTER *); // 0 or a status
void InitRFRegisters(VSMP_ADAPTER *);
