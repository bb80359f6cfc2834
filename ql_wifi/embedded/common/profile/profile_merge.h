// Merges the profiles of a card's two bands into one text. The BSSs of the 5 GHz file come first, then those of the 2.4
// GHz file. Each BSS keeps the settings of its own file.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

struct BAND_PROFILES {
    const char *text[2]; // text of the 5 GHz file, text of the 2.4 GHz file
    u8 bss_num[2];       // number of BSSs in each file; merge_profiles() sets it
};

// Returns the number of BSSs in a profile, 1 to MAX_MBSSID_NUM. Returns 1 if the text has no BssidNum.
u8 profile_bss_num(const char *text);

void multi_profile_replace(char *text, char from, char to);

// Writes the merged text to "out", a buffer of PROFILE_TEXT_SIZE bytes. Returns STATUS_FAIL if memory is short, if a
// line or the whole text doesn't fit, or if a file has no "Default" marker.
Status merge_profiles(VSMP_ADAPTER *, BAND_PROFILES *, char *out);
