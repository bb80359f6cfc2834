// Proxy stations: each client behind the repeater is one to the upstream access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void RepeaterCtrlInit(VSMP_ADAPTER *);
void RepeaterCtrlExit(VSMP_ADAPTER *);
