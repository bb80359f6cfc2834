#include "ql_wifi/mac/ql_dmac.h"

void ql_chip_info_show(VSMP_ADAPTER *) {}
int ql_nic_asic_init(VSMP_ADAPTER *) { return STATUS_OK; }
