// The operations of the running firmware: each file brings its own rows.
#pragma once

#include "platform/chip/firmware.h"

namespace chip {

constexpr u32 kFailed = 1, kUnknown = 0xFE; // results; 0 is success

// A generic result, or a payload of the operation's own.
struct Reply {
    u32 status = 0;
    std::optional<Block> own;
};
inline Reply own(Block payload) { return {.status = 0, .own = std::move(payload)}; }

// Lengths that a payload may have: least, least + step ... most.
struct Lengths {
    std::size_t least, most = least, step = 1;
    bool allow(std::size_t length) const { return length >= least && length <= most && (length - least) % step == 0; }
};

enum class Cores : u8 { N9, CR4, Both };

struct Operation {
    u8 ext;
    Lengths length;
    Reply (*run)(Firmware &, const Command &) = nullptr; // none: kept in Firmware::last, and that is all
    Cores cores = Cores::N9;
    u8 cid = kExtended;
    bool echoes = false; // behind the result the N9 repeats the command
};

extern const std::span<const Operation> kRecords, kStationTable, kRadio, kRegisters, kCalibration, kBeamforming,
    kMiscellaneous;

// A band's slot time and frame spaces: slot, SIFS, RIFS, EIFS in two bytes from the fifth on, and the band.
Reply setSlotAndIfsTimes(Firmware &, const Command &, View times);

// The failure of a command that does not fit, with its reason kept.
Reply refuse(Firmware &, const Command &, const std::string &why, u32 status = kFailed);

} // namespace chip
