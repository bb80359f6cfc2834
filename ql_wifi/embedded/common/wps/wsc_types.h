// Modes and ciphers as protected setup numbers them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u16 WscGetAuthType(u32 auth_mode); // AKM_*
u16 WscGetEncryType(u32 cipher);   // CIPHER_*
const char *WscGetAuthTypeStr(u16 auth_type);
const char *WscGetEncryTypeStr(u16 encry_type);
u32 WscGetAuthMode(u16 auth_type); // 0: the driver has none for it
u32 WscGetWepStatus(u16 encry_type);

// Set what the BSS uses from its next start on.
void WscSetAuthMode(VSMP_ADAPTER *, u32 apidx, const char *keyword);
void WscSetEncrypType(VSMP_ADAPTER *, u32 apidx, const char *keyword);
