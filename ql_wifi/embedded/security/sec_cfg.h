// Security settings of an interface.
#pragma once

#include "ql_wifi/os/linux/types.h"

u8 SecHWCipherSuitMapping(u32 cipher); // CIPHER_* to the chip's code
