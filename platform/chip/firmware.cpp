#include "platform/chip/firmware.h"

#include "platform/chip/data_path.h"
#include "platform/chip/mac_tables.h"
#include "platform/chip/operations.h"
#include "platform/chip/recovery.h"

namespace chip {

namespace {

constexpr u64 kReplyDelayUs = 30; // µs from a command to its response
constexpr u8 kHasPayload = 0x80;  // flag in the extended event id of a response that has more than a generic result

constexpr const std::span<const Operation> *kGroups[] = {&kRecords,     &kStationTable, &kRadio,        &kRegisters,
                                                         &kCalibration, &kBeamforming,  &kMiscellaneous};

const Operation *findOperation(const Command &command)
{
    for (const std::span<const Operation> *group : kGroups) {
        for (const Operation &operation : *group) {
            if (operation.cid == command.cid && operation.ext == command.ext)
                return &operation;
        }
    }
    return nullptr;
}

u8 replyEventId(u8 cid)
{
    const bool loading = cid < 0x10 || cid == 0x20;
    return loading ? 2 : cid == 0x10 ? 4 : cid;
}

bool served(Cores cores, Core core) { return cores == Cores::Both || (cores == Cores::CR4) == (core == Core::CR4); }

// True: an LED command that expects no response. Such a command is no error if no firmware runs: the driver's last LED
// command often arrives when the firmware has already stopped.
bool isLateLedCommand(const Command &command)
{
    return command.cid == kExtended && command.ext == 0x17 && !command.waits();
}

std::string name(const Command &command)
{
    return formatText("%02x/%02x (%zu bytes): ", command.cid, command.ext, command.payload.size());
}

} // namespace

Reply refuseCommand(Firmware &firmware, const Command &command, const std::string &why, u32 status)
{
    firmware.recordRefusal(name(command) + why);
    return {.status = status};
}

Firmware::Firmware(Chip &its_chip) : beacons(*this), chip(its_chip), rom(*this), probe(its_chip) { reset(); }

Firmware::~Firmware() = default;

void Firmware::reset()
{
    life++;
    alike.clear();
    rom.reset();
    asked = {};
    beacons.clearSilencedBands();
    chip.state = {};
    for (u32 station = 0; station < WTBL_ENTRIES; station++) {
        chip.state.stations[station].own_mac = 15;
        chip.state.stations[station].unreceived = true;
        chip.mac->resetWtblEntry(station);
    }
    chip.recovery->reset();
    chip.data->reset();
}

void Firmware::scheduleAction(u64 us, std::function<void()> action)
{
    chip.scheduleAction(us, [this, born = life, action = std::move(action)] {
        if (born == life)
            action();
    });
}

void Firmware::report(u8 ext, std::span<const u8> payload, Core from)
{
    chip.sendToHost(Up::Rx1, buildEventBuffer({.eid = kExtended, .ext = ext, .core = from}, payload), true);
}

void Firmware::receiveFromHost(Down, std::span<const u8> packet)
{
    Command command;
    if (const std::string wrong = parseCommand(packet, command); !wrong.empty())
        return recordRefusal("framing: " + wrong);
    if (watcher)
        watcher(command);
    if (command.cid == kScatter)
        return rom.storeImagePiece(command.payload);

    last[id(command.cid, command.ext)] = Block(command.payload);
    const ReplyQuirk wanted = takeReplyQuirk(command);
    sendReply(command, wanted.status ? Reply{.status = *wanted.status} : runCommand(command), wanted);
}

ReplyQuirk Firmware::takeReplyQuirk(const Command &command)
{
    const auto found = quirks.find(id(command.cid, command.ext));
    if (found == quirks.end())
        return {};
    const ReplyQuirk wanted = found->second;
    if (--found->second.times == 0)
        quirks.erase(found);
    return wanted;
}

Reply Firmware::runCommand(const Command &command)
{
    if (std::optional<Block> payload = rom.runRomCommand(command))
        return own(std::move(*payload));
    if (!rom.running())
        return isLateLedCommand(command) ? Reply{} : chip::refuseCommand(*this, command, "no firmware runs", kUnknown);

    const Operation *operation = findOperation(command);
    if (!operation || !served(operation->cores, command.core))
        return chip::refuseCommand(*this, command,
                                   formatText("unknown to processor %u", static_cast<u32>(command.core)), kUnknown);
    if (!operation->length.allow(command.payload.size()))
        return chip::refuseCommand(*this, command, "a payload of the wrong length");
    return operation->run ? operation->run(*this, command) : Reply{};
}

// Sends the response to a command. Only commands with a sequence number get a response.
void Firmware::sendReply(const Command &command, Reply reply, const ReplyQuirk &manner)
{
    if (!command.waits())
        return;

    const Operation *operation = findOperation(command);
    const bool echoes = operation && operation->echoes && command.core == Core::N9;
    // extended event id of the response; 0: generic result
    const u8 usual = reply.own || echoes ? u8(command.ext | kHasPayload) : u8{0};
    Event event{.eid = replyEventId(command.cid),
                .ext = manner.event.value_or(usual),
                .seq = command.seq,
                .core = command.core};
    Block payload = unsetBytes(4).byte(0, reply.status);
    if (reply.own)
        payload = std::move(*reply.own);
    else if (command.cid == kExtended)
        payload = unsetBytes(8).byte(0, command.ext).word(4, reply.status);
    if (echoes)
        payload.append(command.payload);

    if (manner.brief) {
        event = {.eid = 1, .seq = command.seq};
        payload = Block{u8(reply.status), command.cid};
    }
    if (manner.length)
        payload.resize(*manner.length, kUnsetByte);

    // When the first interface comes up, the driver sends about 450 airtime commands that are all alike. A test that
    // drops the response to each command in turn needs only a few of them, so three of each kind are counted.
    const bool is_airtime = command.ext == 0x36 || command.ext == 0x4A || command.ext == 0x4B;
    const bool counts = !is_airtime || ++alike[command.ext] <= 3;
    const bool in_vain = counts && mute_in && --mute_in == 0;
    commands_with_reply += counts;
    if (!manner.mute && !in_vain)
        scheduleAction(kReplyDelayUs + chip.settings.extra_delay_us + manner.late_us,
                       [this, buffer = buildEventBuffer(event, payload)] { chip.sendToHost(Up::Rx1, buffer, true); });
}

} // namespace chip
