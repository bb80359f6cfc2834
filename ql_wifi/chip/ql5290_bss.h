// Sets how many BSSs the chip supports, and determines the MAC address of each BSS.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql_chip_bcn_parameter_init(VSMP_ADAPTER *);

// Writes the MAC address of BSS "idx" to if_addr. BSS 0 has the card's address. Another BSS has its address from the
// profile. If the profile has no address for the BSS, or one that is already taken, the address is derived from the
// card's address, with the index of the BSS in byte 3. A derived address is stored, so the BSS keeps it.
void QlAsicSetMbssWdevIfAddrGen2(VSMP_ADAPTER *, int idx, u8 *if_addr, int op_mode);
