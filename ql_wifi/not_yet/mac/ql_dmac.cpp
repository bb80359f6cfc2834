/*
 * ASIC init returns STATUS_OK without touching hardware, and both dumps print nothing.
 */
#include "ql_wifi/mac/ql_dmac.h"

void ql_chip_info_show(VSMP_ADAPTER *) {}
int ql_nic_asic_init(VSMP_ADAPTER *) { return STATUS_OK; }

int ql_mac_set_ctrlch(VSMP_ADAPTER *, u8) { return 0; }
void dump_wtbl_info(VSMP_ADAPTER *, u8) {}
