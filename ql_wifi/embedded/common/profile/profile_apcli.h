// Keys of the profile: the links of the access point as a client, but for their security.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vsmp_read_apcli_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
