// Format of commands and events between the host and the chip's two processors.
#pragma once

#include "platform/chip/bytes.h"

#include <string>

namespace chip {

enum class Core : u8 { N9 = 0, CR4 = 2 };

constexpr u8 kExtended = 0xED; // id of all commands and events that also have an extended id
constexpr u8 kScatter = 0xEE;  // id of the command that contains a piece of a firmware image

struct Command {
    Core core;
    u8 cid, ext;
    u8 mode; // 0: query, 1: set, 3: neither
    u8 seq;  // sequence number; 0: the host expects no response
    View payload;

    bool waits() const { return seq != 0; }
    bool sets() const { return mode == 1; }
    u8 byte(std::size_t at) const { return payload.byte(at); }
    u16 half(std::size_t at) const { return payload.half(at); }
    u32 word(std::size_t at) const { return payload.word(at); }
};

struct Event {
    u8 eid, ext = 0;
    u8 seq = 0; // sequence number of the command that this event answers, or 0
    Core core = Core::N9;
};

// Reads a command from a packet. Returns what is wrong with the packet, or an empty text.
std::string parseCommand(View packet, Command &);

// Returns the whole buffer for the host: hardware descriptor, event header and payload.
Block buildEventBuffer(const Event &, std::span<const u8> payload);

std::string formatText(const char *format, ...) __attribute__((format(printf, 1, 2)));

} // namespace chip
