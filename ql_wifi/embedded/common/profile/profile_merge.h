// The profiles of a card's two bands, merged into one text: first the BSSs of the 5 GHz file, then those of the
// 2.4 GHz file, each with what its own file says of it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

struct BAND_PROFILES {
    const char *text[2]; // 5 GHz, 2.4 GHz
    u8 bss_num[2];       // found while merging
};

void multi_profile_replace(char *text, char from, char to);

// The merged text goes to a buffer of PROFILE_TEXT_SIZE. Fails without memory, when a line or the whole would not
// fit, and for a text without its marker.
int merge_profiles(VSMP_ADAPTER *, BAND_PROFILES *, char *out);
