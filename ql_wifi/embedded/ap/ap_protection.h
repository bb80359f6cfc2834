// What a BSS does for its slower stations and neighbours.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MBSS_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

void ApUpdateCapabilityAndErpIe(VSMP_ADAPTER *, MBSS_ENTRY *);
void APUpdateOperationMode(VSMP_ADAPTER *, WDEV *);
