// Converts a cipher (CIPHER_*) to the number that the firmware uses for it in the record of a BSS.
#pragma once

#include "ql_wifi/os/linux/types.h"

u8 SecHWCipherSuitMapping(u32 cipher);
