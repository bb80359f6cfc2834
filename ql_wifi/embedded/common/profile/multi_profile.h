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

// With a profile for each band, the network devices on 2.4 GHz have names of their own, such as "vnx0" and "apclix0".
// These functions change the prefix in "name" for such a device, and keep it for a device on 5 GHz. For a BSS on 2.4
// GHz, *bss becomes its index in the 2.4 GHz file.
void multi_profile_devname_req(VSMP_ADAPTER *, char *name, u8 *bss); // name: 32 bytes
void multi_profile_apcli_devname_req(VSMP_ADAPTER *, char *name, u32 link);

// Some profile keys have a list with one value for each band. The first value is for 2.4 GHz. If the profile was merged
// from a file for each band, the first value is for 5 GHz. vsmp_band_index_get_by_order() returns the band of the value
// at position "order", 0 or 1. vsmp_band_wmode_match_by_order() returns true if a wireless mode belongs to this band.
u8 vsmp_band_index_get_by_order(const VSMP_ADAPTER *, u32 order);
bool vsmp_band_wmode_match_by_order(const VSMP_ADAPTER *, u8 wmode, u32 order);
