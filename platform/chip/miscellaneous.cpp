#include "platform/chip/operations.h"

namespace chip {

namespace {

constexpr Operation kRows[] = {
    {0x06, {4}},
    {0x1B, {4}},
};

} // namespace

constinit const std::span<const Operation> kMiscellaneous = kRows;

} // namespace chip
