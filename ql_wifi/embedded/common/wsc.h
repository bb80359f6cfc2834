// Wi-Fi Protected Setup.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int WscThreadInit(VSMP_ADAPTER *);
void WscThreadExit(VSMP_ADAPTER *);
int WscApCliLinkDownById(VSMP_ADAPTER *, u8 link);
