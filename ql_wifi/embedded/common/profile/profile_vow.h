// Applies the profile's settings for airtime fairness (VOW) and random early drop, and reads CP_SUPPORT, a mode whose
// meaning only the firmware knows. "value" is a buffer of PROFILE_VALUE_SIZE bytes.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vsmp_read_vow_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
void vsmp_read_red_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
void vsmp_read_cp_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
