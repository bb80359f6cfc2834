// The band goes where a link's access point is: after one that announces its move, or to one that sets the link up. It
// comes back if that comes to nothing.
#pragma once

#include "ql_wifi/records/apcli.h"

void ApCliPeerCsaAction(VSMP_ADAPTER *, WDEV *, const BCN_IE_LIST *);       // by a beacon
void follow_root(VSMP_ADAPTER *, const WDEV *, const u8 *root, u8 channel); // by an action frame
void hear_after_move(APCLI_ENTRY &, const BCN_IE_LIST &);                   // each beacon
void watch_move_of(VSMP_ADAPTER *, APCLI_ENTRY &);                          // every other second
int follow_setup(VSMP_ADAPTER *, APCLI_ENTRY &, u8 channel);                // 0: the move is queued
