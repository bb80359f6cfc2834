// The chip's few WMM sets. Interfaces of one band whose access parameters are equal share one.
#pragma once

#include "ql_wifi/records/hdev.h"

struct VSMP_ADAPTER;
struct WDEV;

// Chooses a set. "configured" is filled with the defaults when it holds nothing. The chip learns of it by HcSetEdca.
void HcAcquiredEdca(VSMP_ADAPTER *, WDEV *, EDCA_SET *configured);
void HcSetEdca(WDEV *);
void HcReleaseEdca(VSMP_ADAPTER *, WDEV *);
EDCA_SET *HcGetEdca(VSMP_ADAPTER *, const WDEV *); // null: the interface has none

int WcInit(HDEV_CFG *); // 0, or 1 without memory
void WcExit(HDEV_CFG *);
void WcReset(HDEV_CFG *); // no set is in use
u8 WcGetWmmNum(const HDEV_CFG *);
EDCA_SET *WcGetWmmByIdx(HDEV_CFG *, u8 idx); // null: there is no such set
void WcAcquiredEdca(HDEV_OBJ *, EDCA_SET *configured);
void WcSetEdca(HDEV_OBJ *);
void WcReleaseEdca(HDEV_OBJ *);
void WcShowEdca(HDEV_CFG *);
