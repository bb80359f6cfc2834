// The PIN that a Wi-Fi Protected Setup is entered with.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int ValidateChecksum(u32 pin);   // TRUE: the last of eight digits is the check digit of the others
u32 ComputeChecksum(u32 digits); // the check digit of seven digits

u32 GenerateWpsPinCode(VSMP_ADAPTER *, u8 is_apcli, u8 idx); // eight digits, from the address of the BSS or link
u32 WscRandomGeneratePinCode(VSMP_ADAPTER *);
u32 WscRandomGen4digitPinCode(VSMP_ADAPTER *);
