#include "ql_wifi/embedded/ap/ap_protection.h"

void ApUpdateCapabilityAndErpIe(VSMP_ADAPTER *, MBSS_ENTRY *) {}
void APUpdateOperationMode(VSMP_ADAPTER *, WDEV *) {}
