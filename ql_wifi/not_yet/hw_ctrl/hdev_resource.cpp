#include "ql_wifi/hw_ctrl/hdev_resource.h"

void HcSetMaxStaNum(VSMP_ADAPTER *) {}
u8 HcAcquireGroupKeyWcid(VSMP_ADAPTER *, WDEV *) { return 127; }
u8 HcReleaseGroupKeyWcid(VSMP_ADAPTER *, WDEV *, u8) { return 255; }
