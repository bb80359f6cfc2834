// Features of WPS version 2: a lock against PIN guessing, and an entry in the access control list for each station that
// has joined by WPS.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// Counts a wrong PIN of a registrar. Returns 0 if MaxPinAttack is reached: the BSS is then locked for registrars during
// SetupLockTime minutes, and permanently from the tenth wrong PIN on. Otherwise returns 1.
int WscCheckPinAttackCount(VSMP_ADAPTER *, WSC_CTRL *);
u32 WscAddEntryToAclList(VSMP_ADAPTER *, u32 apidx, const u8 *mac);
