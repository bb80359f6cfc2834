// The profiles of a card's two bands, merged into one.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void multi_profile_exit(VSMP_ADAPTER *);
