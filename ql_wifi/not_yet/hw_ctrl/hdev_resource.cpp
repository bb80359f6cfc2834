/*
 * The station limit is a constant that the setter cannot change; the block-ack checks use it to
 * bound a wcid.
 */
#include "ql_wifi/hw_ctrl/hdev_resource.h"

#include "ql_wifi/records/adapter.h"

void HcSetMaxStaNum(VSMP_ADAPTER *) {}
// Nothing is reserved: each call gives the same index, and release answers 255 without undoing
// anything.
u8 HcAcquireGroupKeyWcid(VSMP_ADAPTER *, WDEV *) { return 127; }
u8 HcReleaseGroupKeyWcid(VSMP_ADAPTER *, WDEV *, u8) { return 255; }

u8 HcGetMaxStaNum(VSMP_ADAPTER *) { return HDEV_DEFAULT_MAX_STA_NUM; }
u8 HcGetWcidLinkType(VSMP_ADAPTER *, u8) { return 0; }
int HcHwAcquireWcid(VSMP_ADAPTER *, u8) { return 0; }
int HcHwReleaseWcid(VSMP_ADAPTER *, u8) { return 0; }
