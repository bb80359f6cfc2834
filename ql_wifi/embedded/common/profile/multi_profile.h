// A card with a profile for each band: merges both files into one text, and tells which BSSs came from which file.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

enum : int { PROFILE_MERGED = 0, PROFILE_NOT_MERGED = 1, PROFILE_FAILED = 2 };

// Merged: "text" (PROFILE_TEXT_SIZE bytes) holds both. Not merged: a file is missing, or both switch it off, and the
// card's single profile counts. Failed: a file can't be read, or the two don't merge.
int multi_profile_check(VSMP_ADAPTER *, char *text);
void multi_profile_exit(VSMP_ADAPTER *);

u8 is_multi_profile_enable(const VSMP_ADAPTER *);
u8 multi_profile_get_pf1_num(const VSMP_ADAPTER *); // BSSs of the 5 GHz file, which come first
u8 multi_profile_get_pf2_num(const VSMP_ADAPTER *);

// Interfaces of the second file are named and counted on their own. Without one, nothing changes. Always 0.
int multi_profile_devname_req(VSMP_ADAPTER *, char *name, u8 *bss); // name: 32 bytes
int multi_profile_apcli_devname_req(VSMP_ADAPTER *, char *name, u32 link);

// Values by band come 5 GHz first in a merged profile, else 2.4 GHz first.
u8 vsmp_band_index_get_by_order(const VSMP_ADAPTER *, u32 order);
u8 vsmp_band_wmode_match_by_order(const VSMP_ADAPTER *, u8 wmode, u32 order);
