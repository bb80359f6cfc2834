// Applies the profile's keys for airtime fairness (VOW), random early drop and CP support. "value" is a buffer of
// PROFILE_VALUE_SIZE bytes.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vsmp_read_vow_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
void vsmp_read_red_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
void vsmp_read_cp_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
