// What the chip has few of: own addresses, WMM sets and entries of the station table.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void HcSetMaxStaNum(VSMP_ADAPTER *);
u8 HcAcquireGroupKeyWcid(VSMP_ADAPTER *, WDEV *);
u8 HcReleaseGroupKeyWcid(VSMP_ADAPTER *, WDEV *, u8 wcid);

u8 HcGetMaxStaNum(VSMP_ADAPTER *);             // WCIDs below it are stations'
u8 HcGetWcidLinkType(VSMP_ADAPTER *, u8 wcid); // the low byte of a WDEV_TYPE_*
int HcHwAcquireWcid(VSMP_ADAPTER *, u8 wcid);  // the chip holds the entry
int HcHwReleaseWcid(VSMP_ADAPTER *, u8 wcid);  // it does no more
