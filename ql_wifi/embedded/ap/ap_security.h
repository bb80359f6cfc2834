// The access point's share of security: group keys and what renews them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void APStartRekeyTimer(VSMP_ADAPTER *, WDEV *);
