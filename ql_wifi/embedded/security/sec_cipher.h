// Ciphers (CIPHER_*) as the firmware numbers them.
#pragma once

#include "ql_wifi/os/linux/types.h"

u8 SecHWCipherSuitMapping(u32 cipher);
