// The root access point of a link announces that it moves: our band goes with it, and comes back if it was not there.
#pragma once

#include "ql_wifi/records/apcli.h"

void ApCliPeerCsaAction(VSMP_ADAPTER *, WDEV *, const BCN_IE_LIST *);       // by a beacon
void follow_root(VSMP_ADAPTER *, const WDEV *, const u8 *root, u8 channel); // by an action frame
void hear_after_move(APCLI_ENTRY &, const BCN_IE_LIST &);                   // each beacon
void watch_move_of(VSMP_ADAPTER *, APCLI_ENTRY &);                          // every other second
