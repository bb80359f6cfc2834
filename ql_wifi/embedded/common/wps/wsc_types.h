// Modes and ciphers as protected setup numbers them.
#pragma once

#include "ql_wifi/os/linux/types.h"

u16 WscGetAuthType(u32 auth_mode); // AKM_*
u16 WscGetEncryType(u32 cipher);   // CIPHER_*
const char *WscGetAuthTypeStr(u16 auth_type);
const char *WscGetEncryTypeStr(u16 encry_type);
