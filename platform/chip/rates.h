// The firmware's choice of a station's transmit rates, shown in words 6 to 8 of its entry.
#pragma once

#include "platform/chip/bytes.h"
#include "platform/chip/mac_tables.h"

namespace chip {

// From the sets that the station announced (element 1 of its record).
void chooseStationRates(MacTables &, u32 station, View announced);
// After a change (element 3): an operating mode or SM power save mode that the station sent, which is kept in
// `announced`, or a rate that the host fixes.
void updateRate(MacTables &, u32 station, View change, Block &announced);

// For frames to a group, as their BSS has it: a rate word of the host, in the form that word 6 of a descriptor has.
u32 groupRateCode(u16 word);

} // namespace chip
