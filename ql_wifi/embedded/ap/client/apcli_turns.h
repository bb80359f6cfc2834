// Whose turn it is when several access points have the wanted name: whoever failed waits.
#pragma once

#include "ql_wifi/records/adapter.h"

void note_failure(APCLI_ENTRY &); // whom the link has chosen didn't let it in
void forget_failures(APCLI_ENTRY &);

u32 turn_of(const APCLI_ENTRY &, const u8 *bssid); // 0: the first ones
