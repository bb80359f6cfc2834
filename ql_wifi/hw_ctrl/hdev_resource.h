// What the chip has few of: own addresses, WMM sets and entries of the station table.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void HcSetMaxStaNum(VSMP_ADAPTER *);
u8 HcAcquireGroupKeyWcid(VSMP_ADAPTER *, WDEV *);
u8 HcReleaseGroupKeyWcid(VSMP_ADAPTER *, WDEV *, u8 wcid);
