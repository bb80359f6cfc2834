// Firmware commands that belong to no other topic: logs, LEDs, statistics, airtime, early drop, multicast and queries
// to the CR4, the chip's second processor.
#include "platform/chip/mac_tables.h"
#include "platform/chip/operations.h"

namespace chip {

namespace {

constexpr u8 kLogText = 0x13, kQueues = 0x52;

Reply setLogEnabled(Firmware &fw, const Command &command)
{
    if (command.byte(0))
        fw.sendLogText("log on", command.core);
    return {};
}

Reply checkKeyCommand(Firmware &fw, const Command &command)
{
    if (command.byte(2) >= fw.asked.stations.size() || command.byte(13) > 32)
        return refuseCommand(fw, command, formatText("%u bytes for station %u", command.byte(13), command.byte(2)));
    return own(unsetBytes(12).word(0, command.byte(2)).word(4, 0));
}

// Returns transmit statistics of a station. Flag 1 requests the numbers of transmitted and of failed frames since the
// last request. Flag 4 requests the current transmit rate. Station 0 stands for the sum of all stations.
Reply readAndClearTxStatistics(Firmware &fw, const Command &command)
{
    const u32 fields = command.word(0);
    const u8 station = command.byte(4);
    if (station >= WTBL_ENTRIES)
        return refuseCommand(fw, command, formatText("no station %u", station));
    Block answer = unsetBytes(36).word(0, fields);
    if (fields & 1) {
        const MacTables::TxCount sent = fw.chip.mac->readAndClearTxCount(station);
        answer.word(4, sent.frames).word(8, sent.failed);
        answer.word(28, sent.at_band_width).word(32, sent.frames - sent.at_band_width);
    }
    if (fields & 4) {
        const u32 rate = fw.chip.mac->stationRateWord(station), code = rate >> 16 & 0xFFF, mode = code >> 6 & 7;
        const bool space_time = code >> 11; // STBC: two antennas transmit one stream
        answer.byte(20, u8(mode)).byte(22, space_time).byte(23, u8(rate >> 30 & 1)).byte(24, u8(rate & 3));
        answer.byte(25, u8(rate >> 29 & 1)).byte(26, u8(code & (mode == 4 ? 0xF : 0x3F)));
        answer.byte(27, space_time ? u8(1) : u8((code >> 9 & 3) + 1));
    }
    return own(answer);
}

// Stores an airtime setting. The response to 0x38 repeats the whole command. The responses to other commands contain
// the first word of the command and a status.
Reply handleAirtimeCommand(Firmware &fw, const Command &command)
{
    fw.asked.airtime[{command.ext, command.word(0)}] = Block(command.payload);
    if (command.ext == 0x38)
        return own(Block(command.payload));
    Block answer = unsetBytes(command.payload.size()).word(0, command.word(0));
    if (command.ext == 0x36 || command.ext == 0x37)
        return own(answer.byte(5, 1));
    answer.word(4, 0).word(8, 0);
    if (command.ext == 0x4A && command.half(0) == 4 && command.half(2) == 1) // airtime of signals that are not Wi-Fi
        answer.word(24, fw.chip.peek(0x215B4)).byte(28, command.byte(28));
    if (command.ext == 0x4A && command.half(0) == 4 && command.half(2) == 2) // airtime of other networks
        answer.word(32, fw.chip.peek(0x215B8)).byte(36, command.byte(36));
    return own(answer);
}

// Adds a station to a multicast group, or creates the group without a station. The model only stores this, while the
// real CR4 sends frames of the group to each member as unicast.
Reply addMulticastMember(Firmware &fw, const Command &command)
{
    if (command.byte(8) > 1)
        return refuseCommand(fw, command, formatText("%u members", command.byte(8)));
    const Block name(command.payload.from(0, 7));
    fw.asked.groups[name].insert(command.byte(8) ? command.byte(18) : u8{255});
    return {};
}

Reply removeMulticastMember(Firmware &fw, const Command &command)
{
    const auto group = fw.asked.groups.find(Block(command.payload.from(0, 7)));
    if (command.byte(7) > 1)
        return refuseCommand(fw, command, formatText("%u members", command.byte(7)));
    if (group == fw.asked.groups.end())
        return {};
    group->second.erase(command.byte(7) ? command.byte(14) : u8{255});
    if (group->second.empty() || !command.byte(7))
        fw.asked.groups.erase(group);
    return {};
}

Reply configureBlockAckSuggestion(Firmware &fw, const Command &command)
{
    fw.asked.suggests_block_ack = command.byte(0) != 0;
    fw.asked.block_ack_suggestion_interval_us = u64(command.word(4)) * 1000;
    return {};
}

// Option 18 requests the queue lengths of BSSs: BK, BE, VI and VO of each. The command has a bit map of BSSs, and the
// report ends before the first BSS without a set bit.
Reply reportQueueLengths(Firmware &fw, const Command &command)
{
    if (command.word(0) != 18)
        return {};
    const u32 wanted = command.word(4);
    Block answer = Block(4).word(0, wanted);
    for (u32 bss = 0; bss < 32 && wanted >> bss & 1; bss++) {
        for (u32 waiting : fw.waiting[bss])
            answer.append(Block(4).word(0, waiting));
    }
    if (answer.size() > 4)
        fw.scheduleAction(50, [&fw, answer] { fw.report(kQueues, answer, Core::CR4); });
    return {};
}

constexpr Operation kRows[] = {
    {.ext = 0x10, .length = {64}, .run = checkKeyCommand},
    {.ext = kLogText, .length = {4}, .run = setLogEnabled, .cores = Cores::Both},
    {.ext = 0x17, .length = {8}}, // LED control
    {.ext = 0x30, .length = {8}, .run = readAndClearTxStatistics},
    {.ext = 0x36, .length = {20}, .run = handleAirtimeCommand},
    {.ext = 0x37, .length = {288}, .run = handleAirtimeCommand},
    {.ext = 0x38, .length = {40}, .run = handleAirtimeCommand},
    {.ext = 0x41, .length = {8}}, // self-tests of the firmware: error detection and power save
    {.ext = 0x4A, .length = {68}, .run = handleAirtimeCommand},
    {.ext = 0x4B, .length = {100}, .run = handleAirtimeCommand},
    {.ext = 0x4C, .length = {2}},
    {.ext = 0x51, .length = {8}, .run = configureBlockAckSuggestion, .cores = Cores::CR4},
    {.ext = 0x52, .length = {4}, .cores = Cores::CR4},
    {.ext = 0x53, .length = {20}, .run = addMulticastMember, .cores = Cores::CR4},
    {.ext = 0x54, .length = {16}, .run = removeMulticastMember, .cores = Cores::CR4},
    {.ext = 0x68, .length = {4}, .cores = Cores::Both}, // switches random early drop
    {.ext = 0x69, .length = {4}, .cores = Cores::Both},
    {.ext = 0x6A, .length = {4}, .cores = Cores::Both},
    {.ext = 0x6C, .length = {28}, .cores = Cores::CR4}, // packet budget of a station or BSS
    {.ext = 0x6E, .length = {4}, .cores = Cores::Both},
    {.ext = 0x75, .length = {4}, .cores = Cores::Both},
    {.ext = 0, .length = {12}, .run = reportQueueLengths, .cores = Cores::CR4, .cid = 0xC4},
    {.ext = 1, .length = {12}, .cores = Cores::CR4, .cid = 0xC4},
    {.ext = 2, .length = {4}, .cores = Cores::CR4, .cid = 0xC4},
    {.ext = 3, .length = {4}, .cores = Cores::CR4, .cid = 0xC4},
};

} // namespace

constinit const std::span<const Operation> kMiscellaneous = kRows;

} // namespace chip
