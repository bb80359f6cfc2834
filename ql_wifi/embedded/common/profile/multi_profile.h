// For a card with a separate profile for each band: merges both files into one text, and reports which BSSs come from
// which file.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

enum : int { PROFILE_MERGED = 0, PROFILE_NOT_MERGED = 1, PROFILE_FAILED = 2 };

// Merges the profiles of both bands and returns PROFILE_*.
// PROFILE_MERGED: "text" (PROFILE_TEXT_SIZE bytes) contains the merged profile.
// PROFILE_NOT_MERGED: a file is missing, the card is not one of the first three, or DBDC_MODE is off in the 2.4 GHz
// file and not on in the 5 GHz file. The caller then reads the card's single profile.
// PROFILE_FAILED: a file can't be read, the two files can't be merged, or memory is short.
int multi_profile_check(VSMP_ADAPTER *, char *text);
void multi_profile_exit(VSMP_ADAPTER *);

u8 is_multi_profile_enable(const VSMP_ADAPTER *);
// Returns the number of BSSs in the 5 GHz file, which come first in the merged profile.
u8 multi_profile_get_pf1_num(const VSMP_ADAPTER *);
u8 multi_profile_get_pf2_num(const VSMP_ADAPTER *);

// Both functions change the device name of an interface that belongs to the second file of a merged profile. For a BSS,
// "name" gets another prefix, and *bss becomes the index of the BSS in the second file. For a client link, one letter
// is appended to "name". The names of other interfaces stay as they are.
void multi_profile_devname_req(VSMP_ADAPTER *, char *name, u8 *bss); // name: 32 bytes
void multi_profile_apcli_devname_req(VSMP_ADAPTER *, char *name, u32 link);

// These functions are for keys with one value for each band. The first value is for 5 GHz in a merged profile,
// otherwise for 2.4 GHz. "order" is the position of a value, 0 or 1. vsmp_band_index_get_by_order() returns the band
// for this position. vsmp_band_wmode_match_by_order() returns true if a wireless mode belongs to this band.
u8 vsmp_band_index_get_by_order(const VSMP_ADAPTER *, u32 order);
bool vsmp_band_wmode_match_by_order(const VSMP_ADAPTER *, u8 wmode, u32 order);
