// Handles the daemon's messages that select or deselect an external registrar.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

// Stores whether an external registrar is selected and for which stations, and updates the beacon.
void WscSelectedRegistrar(VSMP_ADAPTER *, std::span<const u8> message, u32 apidx);
