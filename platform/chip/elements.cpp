#include "platform/chip/elements.h"

#include "platform/chip/framing.h"

namespace chip {

std::vector<Element> parseElements(View list, u32 count, std::span<const u16> lengths, std::string &wrong)
{
    std::vector<Element> found;
    u64 seen = 0;
    while (!list.empty()) {
        const u32 tag = list.size() < 4 ? 0xFFFF : list.half(0), length = list.size() < 4 ? 0 : list.half(2);
        if (tag >= lengths.size() || length != lengths[tag] || length == 0 || length > list.size()) {
            wrong = formatText("element %u: tag %u, length %u, %zu bytes left", u32(found.size()), tag, length,
                               list.size());
            return {};
        }
        if (seen & 1ull << tag) {
            wrong = formatText("tag %u comes twice", tag);
            return {};
        }
        seen |= 1ull << tag;
        found.emplace_back(list.from(0, length));
        list = list.from(length);
    }
    if (found.size() != count)
        wrong = formatText("%zu elements, but the header counts %u", found.size(), count);
    return found;
}

} // namespace chip
