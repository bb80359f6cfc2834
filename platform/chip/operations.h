// Commands that the running firmware accepts. Each source file with firmware commands has a table of them, for example
// kRadio in radio.cpp.
#pragma once

#include "platform/chip/firmware.h"

namespace chip {

constexpr u32 kFailed = 1, kUnknown = 0xFE; // status in the response to a command; 0: success

// Response to a command: a generic result with this status, or a payload in the command's own format.
struct Reply {
    u32 status = 0;
    std::optional<Block> own;
};
inline Reply own(Block payload) { return {.status = 0, .own = std::move(payload)}; }

// Payload lengths that a command may have: least, least + step, and so on up to most.
struct Lengths {
    std::size_t least, most = least, step = 1;
    bool allow(std::size_t length) const { return length >= least && length <= most && (length - least) % step == 0; }
};

enum class Cores : u8 { N9, CR4, Both };

struct Operation {
    u8 ext;
    Lengths length;
    Reply (*run)(Firmware &, const Command &) = nullptr; // null: the firmware only stores the payload in Firmware::last
    Cores cores = Cores::N9;
    u8 cid = kExtended;
    bool echoes = false; // true: the chip's processor N9 appends the command's payload to the response
};

extern const std::span<const Operation> kRecords, kStationTable, kRadio, kRegisters, kCalibration, kBeamforming,
    kMiscellaneous;

// Sets the slot time and the interframe spaces of a band. times: one byte each for slot, SIFS and RIFS, two bytes for
// EIFS from byte 4 on, and the band in byte 6.
Reply setSlotAndIfsTimes(Firmware &, const Command &, View times);

// Records in Firmware::refusals why a command is refused, and returns the response with the failure.
Reply refuseCommand(Firmware &, const Command &, const std::string &why, u32 status = kFailed);

} // namespace chip
