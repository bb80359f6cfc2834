/*
 * Returns nullptr for any device, so callers must test the result.
 */
#include "ql_wifi/hw_ctrl/hdev_wmm.h"

EDCA_SET *HcGetEdca(VSMP_ADAPTER *, const WDEV *) { return nullptr; }
