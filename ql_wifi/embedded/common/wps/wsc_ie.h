// What a registrar on the wire says of itself, by way of the daemon.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

void WscSelectedRegistrar(VSMP_ADAPTER *, std::span<const u8> message, u32 apidx); // it is ready, or no longer
