#include "ql_wifi/embedded/common/cmm_mac_pci.h"

void VSMPHandlePreTBTTInterrupt(VSMP_ADAPTER *) {}
