// Parser for the lists of tagged elements that four firmware commands contain: those for the chip's own MAC addresses,
// for BSSs, for stations and for the station table.
#pragma once

#include "platform/chip/bytes.h"

#include <string>

namespace chip {

struct Element : View {
    explicit Element(View bytes) : View(bytes) {}
    u16 tag() const { return half(0); }
};

// Splits a list into its elements. lengths: the length of each tag's element, or 0 for a tag that does not exist. If
// the list is malformed, "wrong" receives the reason: a wrong length, an unknown or repeated tag, or another number of
// elements than "count".
std::vector<Element> parseElements(View list, u32 count, std::span<const u16> lengths, std::string &wrong);

} // namespace chip
