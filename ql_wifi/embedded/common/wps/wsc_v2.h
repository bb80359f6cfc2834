// Features of WPS version 2: a lock against PIN guessing, and access control list entries for stations that join by
// WPS.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// Counts a wrong PIN of a registrar. Returns false if MaxPinAttack is reached: the BSS is then locked for registrars
// during SetupLockTime minutes. From the tenth wrong PIN on, it stays locked until the user unlocks it. Otherwise
// returns true.
bool WscCheckPinAttackCount(VSMP_ADAPTER *, WSC_CTRL *);
u32 WscAddEntryToAclList(VSMP_ADAPTER *, u32 apidx, const u8 *mac);
