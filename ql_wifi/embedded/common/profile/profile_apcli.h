// Applies the profile's settings for client links, except for authentication and encryption, which
// security/sec_profile.cpp reads.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vsmp_read_apcli_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
