// Commands for the capture of samples.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u32 Get_Icap_WifiSpec_Capture_Node_Info(VSMP_ADAPTER *);
