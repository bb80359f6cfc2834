// How commands and events are framed between the host and the two processors.
#pragma once

#include "platform/chip/bytes.h"

#include <string>

namespace chip {

enum class Core : u8 { N9 = 0, CR4 = 2 };

constexpr u8 kExtended = 0xED; // commands and events whose extended number says what they are
constexpr u8 kScatter = 0xEE;  // a piece of an image

struct Command {
    Core core;
    u8 cid, ext;
    u8 mode; // 0 query, 1 set, 3 neither
    u8 seq;  // 0: nobody waits for an answer
    View payload;

    bool waits() const { return seq != 0; }
    bool sets() const { return mode == 1; }
    u8 byte(std::size_t at) const { return payload.byte(at); }
    u16 half(std::size_t at) const { return payload.half(at); }
    u32 word(std::size_t at) const { return payload.word(at); }
};

struct Event {
    u8 eid, ext = 0;
    u8 seq = 0; // of the command that it answers
    Core core = Core::N9;
};

// What is wrong with the packet; empty when the command was read from it.
std::string parseCommand(View packet, Command &);

// The whole buffer for the host.
Block buildEventBuffer(const Event &, std::span<const u8> payload);

std::string formatText(const char *format, ...) __attribute__((format(printf, 1, 2)));

} // namespace chip
