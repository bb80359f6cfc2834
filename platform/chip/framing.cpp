#include "platform/chip/framing.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace chip {

namespace {

constexpr std::size_t kDescriptor = 32, kHeaders = 64;

struct Marks {
    // queue: port and queue bits in word 0 of the hardware descriptor; format: word 1 of this descriptor
    u32 queue, format;
    u16 port_queue; // port and queue in the command header
};
constexpr Marks kCommand{0x80000000, 0x0200A000, 0x8000};
constexpr Marks kImage{0xF8000000, 0x0300A000, 0xF800};

bool isAllZero(View bytes)
{
    return std::all_of(bytes.begin(), bytes.end(), [](u8 value) { return value == 0; });
}

// True: the event has the short header that the ROM code uses.
bool isShort(u8 eid) { return eid == 1 || eid == 2 || eid == 4 || eid == 0xEF; }

} // namespace

std::string formatText(const char *format, ...)
{
    char line[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    return line;
}

std::string parseCommand(View packet, Command &command)
{
    const std::size_t size = packet.size();
    if (size < kHeaders)
        return formatText("a packet of %zu bytes is no command", size);

    command = {.core = Core{packet.byte(42)},
               .cid = packet.byte(36),
               .ext = packet.byte(41),
               .mode = packet.byte(38),
               .seq = packet.byte(39),
               .payload = packet.from(kHeaders)};
    const Marks &marks = command.cid == kScatter ? kImage : kCommand;

    if (packet.word(0) != (marks.queue | size))
        return formatText("descriptor word 0 is %08x for %zu bytes", packet.word(0), size);
    if (packet.word(4) != marks.format || !isAllZero(packet.from(8, 24)))
        return formatText("descriptor word 1 is %08x, or a later word is not 0", packet.word(4));
    if (packet.half(32) != size - kDescriptor)
        return formatText("the header counts %u bytes of %zu", packet.half(32), size - kDescriptor);
    if (packet.half(34) != marks.port_queue || packet.byte(37) != 0xA0)
        return formatText("port and queue %04x, packet type %02x", packet.half(34), packet.byte(37));
    if (command.mode != 0 && command.mode != 1 && command.mode != 3)
        return formatText("neither query nor set: %u", command.mode);
    if (command.seq > 15)
        return formatText("sequence number %u", command.seq);
    if (command.core != Core::N9 && command.core != Core::CR4)
        return formatText("no processor %u", packet.byte(42));
    if (packet.byte(40) != 0 || !isAllZero(packet.from(44, 20)))
        return "reserved bytes are set";

    // An extended command with a sequence number must also have the flag that requests a response. A command that is
    // not extended must not have this flag.
    const u8 wants_answer = packet.byte(43);
    if (command.cid == kExtended ? wants_answer > 1 || (command.waits() && !wants_answer) : wants_answer != 0)
        return formatText("answer flag %u with sequence number %u", wants_answer, command.seq);
    return {};
}

Block buildEventBuffer(const Event &event, std::span<const u8> payload)
{
    const std::size_t header = isShort(event.eid) ? 8 : 12;
    const u32 length = static_cast<u32>(header + payload.size());

    Block buffer = unsetBytes(16 + header);
    // packet type "event"; the lower bits only have a meaning for frames
    buffer.half(0, 16 + length).byte(3, 0xE0 | (kUnsetByte & 0x1F));
    buffer.half(16, length).byte(20, event.eid).byte(21, event.seq);
    if (!isShort(event.eid))
        buffer.byte(24, event.ext).byte(27, static_cast<u32>(event.core));
    return buffer.append(payload);
}

} // namespace chip
