// Features of WPS version 2: a lock against PIN guessing, and access control list entries for stations that join by
// WPS.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// Counts a wrong PIN of a registrar. After MaxPinAttack wrong PINs, returns false and locks the BSS for registrars for
// SetupLockTime minutes. From the tenth wrong PIN on, the BSS stays locked until the user unlocks it.
bool WscCheckPinAttackCount(VSMP_ADAPTER *, WSC_CTRL *);
u32 WscAddEntryToAclList(VSMP_ADAPTER *, u32 apidx, const u8 *mac);
