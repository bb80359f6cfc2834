// Vendor elements by which devices of the same chip family announce features that the standard elements lack.
#pragma once

#include "ql_wifi/records/adapter.h"

#include <span>

// OUIs that identify our vendor elements. They are locally administered, so no maker's addresses begin with them.
constexpr u8 VENDOR_OUI_FORMER[3] = {0x02, 0x56, 0x4E};
constexpr u8 VENDOR_OUI[3] = {0x02, 0x51, 0x4C};

u32 build_vendor_ie(VSMP_ADAPTER *, const WDEV *, u8 *out); // returns the number of bytes written, at most 44

// Stores the features that a received vendor element announces. element: the whole element, with its ID and length.
// Elements of unknown vendors leave the VENDOR_CAP unchanged.
void check_vendor_ie(VSMP_ADAPTER *, std::span<const u8> element, VENDOR_CAP *);
