// What the host asked of the running firmware, kept for tests and for the data path. What describes interfaces,
// stations and bands lies in Chip::state, station-table words in Chip::mac.
#pragma once

#include "platform/chip/state.h"

namespace chip {

struct Asked {};

} // namespace chip
