// Additional BSSs: how many the chip serves, and an address for each.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql_chip_bcn_parameter_init(VSMP_ADAPTER *);

// The profile's address of the BSS, else the card's own with the BSS's number in byte 3. It stays the same from then
// on.
void QlAsicSetMbssWdevIfAddrGen2(VSMP_ADAPTER *, int idx, u8 *if_addr, int op_mode);
