// Lists of typed elements, as four commands carry them.
#pragma once

#include "platform/chip/bytes.h"

#include <string>

namespace chip {

struct Element : View {
    explicit Element(View bytes) : View(bytes) {}
    u16 tag() const { return half(0); }
};

// Cuts the list up by the length that each tag has (0: there is no such element). What does not fit is told in
// `wrong`: a length, a tag, one that comes twice, or a count that is not that of the list.
std::vector<Element> parseElements(View list, u32 count, std::span<const u16> lengths, std::string &wrong);

} // namespace chip
