// The chip's few WMM sets. Interfaces of one band whose access parameters are equal share one.
#pragma once

#include "ql_wifi/records/hdev.h"

struct VSMP_ADAPTER;
struct WDEV;

EDCA_SET *HcGetEdca(VSMP_ADAPTER *, const WDEV *); // null: the interface has none
