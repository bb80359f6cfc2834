// The PIN that a Wi-Fi Protected Setup is entered with.
#pragma once

#include "ql_wifi/os/linux/types.h"

int ValidateChecksum(u32 pin); // TRUE: the last of eight digits is the check digit of the others
