// What version 2 adds: a lock against guessed PINs, and an entry in the access list for each station that was set up.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// Counts a wrong PIN. 0: that was one too many (MaxPinAttack), and registrars are locked out for SetupLockTime minutes,
// from the tenth wrong PIN on for good.
int WscCheckPinAttackCount(VSMP_ADAPTER *, WSC_CTRL *);
u32 WscAddEntryToAclList(VSMP_ADAPTER *, u32 apidx, const u8 *mac);
