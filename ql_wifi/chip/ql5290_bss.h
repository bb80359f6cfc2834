// Sets how many BSSs the chip supports, and determines the MAC address of each BSS.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql_chip_bcn_parameter_init(VSMP_ADAPTER *);

// Writes the MAC address of BSS "idx" to if_addr: for BSS 0 the card's address, for any other BSS its address from the
// profile. If this address is missing or taken, the function derives one from the card's address, with the index of the
// BSS in byte 3, and stores it in MbssAddress.
void QlAsicSetMbssWdevIfAddrGen2(VSMP_ADAPTER *, int idx, u8 *if_addr, int op_mode);
