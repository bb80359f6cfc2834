// What the elements of a BSS say, beyond WscShowState.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

// The caller renews the beacon.
void WscShowStateAs(VSMP_ADAPTER *, u32 apidx, u8 conf_status, const WSC_SELECTED *); // whatever its own status
void WscShowStateAgain(VSMP_ADAPTER *, u32 apidx);                                    // whoever is ready stays so

// The daemon says that a registrar is ready, or no longer.
void WscSelectedRegistrar(VSMP_ADAPTER *, std::span<const u8> message, u32 apidx);
