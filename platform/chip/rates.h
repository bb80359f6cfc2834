// Selects a station's transmit rates, as the firmware's rate adaptation does. The rates are in words 6 to 8 of the
// station's WTBL entry.
#pragma once

#include "platform/chip/bytes.h"
#include "platform/chip/mac_tables.h"

namespace chip {

// Selects rates that the station supports. announced: element 1 of command 0x25, with the station's capabilities.
void chooseStationRates(MacTables &, u32 station, View announced);
// Changes a station's rates. change: element 3 of command 0x25, with a fixed rate, or with the station's new operating
// mode or SM power save mode. Such a mode is also stored in "announced".
void updateRate(MacTables &, u32 station, View change, Block &announced);

// Returns the rate for group frames in the format of word 6 of a TX descriptor. word: the rate as the host sets it for
// a BSS.
u32 groupRateCode(u16 word);

} // namespace chip
