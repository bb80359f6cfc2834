// Applies the profile's key for IGMP snooping, which has one value for each band.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vsmp_read_igmp_snoop_from_file(VSMP_ADAPTER *, char *value, const char *text);
