// Resets the configuration to its defaults, before the profile is read.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void UserCfgInit(VSMP_ADAPTER *);
void UserCfgExit(VSMP_ADAPTER *);
void CfgInitHook(VSMP_ADAPTER *);
