// The factory's test mode.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int vsmp_ate_init(VSMP_ADAPTER *);
void ATEExit(VSMP_ADAPTER *);
bool ate_running(const VSMP_ADAPTER *); // normal traffic rests meanwhile
void VSMPCfgTssiGainFromEEPROM(VSMP_ADAPTER *);
