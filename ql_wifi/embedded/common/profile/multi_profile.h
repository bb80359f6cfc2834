// For a card with a separate profile for each band: merges both files into one text, and reports which BSSs come from
// which file.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

enum : int { PROFILE_MERGED = 0, PROFILE_NOT_MERGED = 1, PROFILE_FAILED = 2 };

// Merges the profiles of both bands and returns PROFILE_*.
// PROFILE_MERGED: "text" (PROFILE_TEXT_SIZE bytes) contains the merged profile.
// PROFILE_NOT_MERGED: the caller reads the card's single profile. There are three reasons: a file is missing, the card
// is not one of the first three, or the 2.4 GHz file switches DBDC_MODE off and the 5 GHz file doesn't switch it on.
// PROFILE_FAILED: a file can't be read, the two files can't be merged, or memory is short.
int multi_profile_check(VSMP_ADAPTER *, char *text);
void multi_profile_exit(VSMP_ADAPTER *);

u8 is_multi_profile_enable(const VSMP_ADAPTER *);
// Returns the number of BSSs in the 5 GHz file, which come first in the merged profile.
u8 multi_profile_get_pf1_num(const VSMP_ADAPTER *);
u8 multi_profile_get_pf2_num(const VSMP_ADAPTER *);

// Both functions change the device name of an interface from the 2.4 GHz file of a merged profile, and keep all other
// names. For a BSS, "name" gets another prefix, and *bss becomes the index of the BSS in the 2.4 GHz file. For a client
// link, one letter is appended to "name".
void multi_profile_devname_req(VSMP_ADAPTER *, char *name, u8 *bss); // name: 32 bytes
void multi_profile_apcli_devname_req(VSMP_ADAPTER *, char *name, u32 link);

// These functions are for keys with one value for each band. "order" is the position of a value in the key's list: 0 is
// the value for 2.4 GHz, or for 5 GHz in a merged profile. vsmp_band_index_get_by_order() returns the band of this
// value. vsmp_band_wmode_match_by_order() returns true if a wireless mode belongs to the band.
u8 vsmp_band_index_get_by_order(const VSMP_ADAPTER *, u32 order);
bool vsmp_band_wmode_match_by_order(const VSMP_ADAPTER *, u8 wmode, u32 order);
