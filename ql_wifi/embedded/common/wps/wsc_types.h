// Converts authentication modes and ciphers between the driver's values (AKM_*, CIPHER_*) and those of WPS.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u16 WscGetAuthType(u32 auth_mode); // auth_mode: AKM_*
u16 WscGetEncryType(u32 cipher);   // cipher: CIPHER_*
const char *WscGetAuthTypeStr(u16 auth_type);
const char *WscGetEncryTypeStr(u16 encry_type);
u32 WscGetAuthMode(u16 auth_type); // returns AKM_*, or 0 if the driver doesn't support the type
u32 WscGetWepStatus(u16 encry_type);

// These two functions store the authentication mode and the cipher that the BSS will use after its next start.
void WscSetAuthMode(VSMP_ADAPTER *, u32 apidx, const char *keyword);
void WscSetEncrypType(VSMP_ADAPTER *, u32 apidx, const char *keyword);
