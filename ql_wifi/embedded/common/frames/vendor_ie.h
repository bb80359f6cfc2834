// What devices of one family tell each other beyond the standard elements.
#pragma once

#include "ql_wifi/records/adapter.h"

#include <span>

// Locally administered prefixes: no maker's addresses begin like this.
constexpr u8 VENDOR_OUI_FORMER[3] = {0x02, 0x56, 0x4E};
constexpr u8 VENDOR_OUI[3] = {0x02, 0x51, 0x4C};

u32 build_vendor_ie(VSMP_ADAPTER *, const WDEV *, u8 *out); // bytes written, at most 44

// One received element, from its id on and no longer than the frame has it. Others leave the record unchanged.
void check_vendor_ie(VSMP_ADAPTER *, std::span<const u8> element, VENDOR_CAP *);
