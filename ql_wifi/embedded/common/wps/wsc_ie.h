// What the elements of a BSS say, beyond WscShowState.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

void WscShowStateAgain(VSMP_ADAPTER *, u32 apidx); // whoever is ready stays so. The caller renews the beacon

// The daemon says that a registrar is ready, or no longer.
void WscSelectedRegistrar(VSMP_ADAPTER *, std::span<const u8> message, u32 apidx);
