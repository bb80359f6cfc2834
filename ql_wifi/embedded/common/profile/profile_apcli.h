// Applies the profile's keys for client links. Their authentication and encryption are read in
// security/sec_profile.cpp.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vsmp_read_apcli_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
