// Wi-Fi Protected Setup.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int WscThreadInit(VSMP_ADAPTER *);
void WscThreadExit(VSMP_ADAPTER *);
int WscApCliLinkDownById(VSMP_ADAPTER *, u8 link);
void WscUUIDInit(VSMP_ADAPTER *, u32 apidx, u8 is_apcli);
void WSC_HDR_BTN_Init(VSMP_ADAPTER *);
