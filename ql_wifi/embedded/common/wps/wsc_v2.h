// What version 2 adds: a lock against those who guess the PIN, and room in the access list for who was let in.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

int WscCheckPinAttackCount(VSMP_ADAPTER *, WSC_CTRL *); // one more wrong PIN. 1: below the limit
u32 WscAddEntryToAclList(VSMP_ADAPTER *, u32 apidx, const u8 *mac);
