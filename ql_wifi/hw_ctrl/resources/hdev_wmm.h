// Assigns the chip's WMM sets (EDCA parameters) to interfaces. The chip has only a few, so interfaces of one band with
// equal parameters share a set. If no set is free, an interface shares a set of its band and doesn't get its own
// parameters.
#pragma once

#include "ql_wifi/records/hdev.h"

struct VSMP_ADAPTER;
struct WDEV;

// Chooses a WMM set for the interface. If "configured" is not valid, the function first fills it with default
// parameters. The chip gets the set only when HcSetEdca() is called.
void HcAcquiredEdca(VSMP_ADAPTER *, WDEV *, EDCA_SET *configured);
void HcSetEdca(WDEV *);
void HcReleaseEdca(VSMP_ADAPTER *, WDEV *);
EDCA_SET *HcGetEdca(VSMP_ADAPTER *, const WDEV *); // null: the interface uses no WMM set

Status WcInit(HDEV_CFG *); // fails if there is no memory
void WcExit(HDEV_CFG *);
void WcReset(HDEV_CFG *); // marks all sets as unused
u8 WcGetWmmNum(const HDEV_CFG *);
EDCA_SET *WcGetWmmByIdx(HDEV_CFG *, u8 idx); // null: there is no such set
void WcAcquiredEdca(HDEV_OBJ *, EDCA_SET *configured);
void WcSetEdca(HDEV_OBJ *);
void WcReleaseEdca(HDEV_OBJ *);
void WcShowEdca(HDEV_CFG *);
