// Firmware commands for beamforming (0x1E), for MU-MIMO (0x40) and for the rate adaptation of MU-MIMO (0x55). An event
// follows each beamforming command that reads a profile or calibrates the phases.
#include "platform/chip/operations.h"

#include <algorithm>

namespace chip {

namespace {

// --- beamforming (0x1E): the first byte is the action -----------------------------------------------------

constexpr u8 kStatusRead = 0x35;
// length of the beamforming element in a station's record, without the element's header
constexpr std::size_t kRecord = 30;

struct Action {
    std::size_t length;
    u8 report = 0; // kind of the event that reports the result; 0: no event
    std::size_t record = 0;
};
constexpr Action kActions[] = {
    {12},        {12}, {8},         {4},   {4},          {4, 16, 28}, {68},
    {8, 17, 20}, {24}, {4, 18, 20}, {36},  {4, 19, 768}, {4},         {8, 20, kRecord},
    {8, 21, 44}, {40}, {4},         {516}, {4},          {4},         {4},
    {4},
};

// Returns the entry {write, name} of Asked::profiles. Missing bytes are 0. write: number of the action that stored the
// entry, or 0xFF for a station's record.
Block readBeamformingProfile(const Firmware &fw, u8 write, u32 name, std::size_t length)
{
    const auto found = fw.asked.profiles.find({write, name});
    Block record = found == fw.asked.profiles.end() ? Block{} : found->second;
    record.resize(length);
    return record;
}

Reply handleBeamformingCommand(Firmware &fw, const Command &command)
{
    const u8 action = command.byte(0), first = command.byte(1);
    if (action >= std::size(kActions) || command.payload.size() != kActions[action].length)
        return refuseCommand(fw, command, formatText("action %u", action));

    auto &profiles = fw.asked.profiles;
    switch (action) {
    case 6:
        profiles[{action, first}] = Block(command.payload.from(4));
        break;
    case 10: // the stored profile begins with its bandwidth
        profiles[{action, first}] = Block(command.payload.from(2));
        break;
    case 8:
        profiles[{action, first | command.half(2) << 8}] = Block(command.payload.from(4));
        break;
    case 14:
        profiles[{action, command.byte(2)}] = Block(command.payload);
        break;
    }

    const Action &row = kActions[action];
    if (!row.report)
        return {};
    Block report = unsetBytes(8);
    report.byte(0, row.report);
    switch (row.report) {
    case 16: // byte 4 is 1 if the host reads the profile of a beamformer
        report.byte(4, command.byte(2)).append(readBeamformingProfile(fw, 6, first, row.record));
        break;
    case 17:
        report.half(2, command.half(6)).append(readBeamformingProfile(fw, 8, first | command.half(6) << 8, row.record));
        break;
    case 18: {
        const Block numbers = readBeamformingProfile(fw, 10, first, 2 + row.record);
        report.byte(1, numbers[0]).append(std::span(numbers).subspan(2));
        break;
    }
    case 20:
        if (first >= fw.asked.stations.size())
            return refuseCommand(fw, command, formatText("no station %u", first));
        report.append(readBeamformingProfile(fw, 0xFF, first, row.record));
        break;
    // Report on a phase calibration. Bytes 1 to 3 repeat those of the command: part of the channel group (low, middle
    // or high), channel group, and whether the second synthesizer is used. Byte 4 is 1 for success. Byte 5 says whether
    // the phases were measured or verified.
    case 21:
        report.overwriteBytes(1, command.payload.from(1, 3)).byte(4, 1).byte(5, std::clamp<u8>(command.byte(4), 1, 4));
        for (std::size_t i = 0; i < row.record; i++)
            report.push_back(static_cast<u8>(i + 16 * command.byte(2)));
        break;
    default:
        report.resize(8 + row.record);
    }
    fw.scheduleAction(200, [&fw, report] { fw.report(kStatusRead, report); });
    return {};
}

// --- MU-MIMO (0x40) and its rate adaptation (0x55): the first word is the request ---------------------------

struct Request {
    u32 id;
    std::size_t length; // bytes of the command behind the first word
    // bytes of the response, including the word "event" at its start; 0: the response is only a generic result
    std::size_t answer = 0;
    u32 event = 0;
    // Id of the request by which the host sets the returned values. If the host can't set them, this is the id of the
    // query itself, and tests store the values in Asked::multi_user. 0xFFFFFFFF: the values are undefined.
    u32 set_by = 0xFFFFFFFF;
    bool is_word = false; // true: the value is set with two bytes, and returned with four
};
constexpr Request kMultiUser[] = {
    {0, 1},
    {1, 0, 8, 0, 0},
    {2, 4},
    {3, 4, 8, 1, 2},
    {4, 16},
    {5, 4, 20, 2, 4},
    {6, 28},
    {7, 4, 32, 3, 6},
    {8, 2},
    {9, 0, 8, 4, 8},
    {10, 2},
    {11, 0, 8, 5, 10},
    {12, 2},
    {13, 0, 8, 6, 12},
    {14, 1},
    {15, 0, 8, 8, 14},
    {16, 4, 8, 16},
    {17, 4, 20, 7, 4},
    {18, 4},
    {19, 0, 8, 9, 18},
    {20, 2},
    {21, 0, 8, 10, 20, true},
    {22, 2},
    {23, 0, 8, 11, 22, true},
    {24, 2},
    {25, 0, 8, 12, 24},
    {26, 1},
    {27, 0, 8, 13, 26},
    {28, 4},
    {29, 0, 8, 14, 28},
    {30, 2, 36, 15, 30},
    {31, 32},
    {32, 1},
    {33, 1},
    {34, 4},
    {35, 2},
    {36, 2},
    {60, 24},
    {70, 1},
    {71, 1},
    {72, 1},
    {73, 1},
    {74, 24},
    {75, 480},
    {76, 60},
    {77, 16},
    {78, 0, 84, 0x47, 78},
    {79, 16},
    {80, 4, 20, 0x46, 80},
    {81, 1, 60, 0x49, 81},
    {82, 0, 24, 0x48, 82},
    {83, 12},
};
constexpr Request kRateAdaptation[] = {
    {0, 2}, {1, 0, 864, 0, 1}, {2, 4, 44, 1, 2}, {3, 0, 100, 2, 3}, {4, 1}, {5, 7}, {6, 2}, {7, 5}, {8, 4}, {9, 4},
};

Reply runMultiUserRequest(Firmware &fw, const Command &command, std::span<const Request> requests)
{
    const u32 id = command.word(0);
    const auto row = std::find_if(requests.begin(), requests.end(), [id](const Request &r) { return r.id == id; });
    if (row == requests.end() || command.payload.size() != 4 + row->length)
        return refuseCommand(fw, command, formatText("request %u", id));
    if (row->answer && !command.waits())
        return refuseCommand(fw, command, formatText("request %u, and nobody waits for its answer", id));

    auto &values = fw.asked.multi_user;
    if (!row->answer) {
        values[{command.ext, id}] = Block(command.payload.from(4));
        return {};
    }
    Block answer = unsetBytes(row->answer).word(0, row->event);
    if (row->is_word)
        answer.word(4, 0);
    if (const auto set = values.find({command.ext, row->set_by}); set != values.end())
        std::copy_n(set->second.begin(), std::min(set->second.size(), answer.size() - 4), answer.begin() + 4);
    return own(answer);
}

Reply handleMuCommand(Firmware &fw, const Command &command) { return runMultiUserRequest(fw, command, kMultiUser); }

Reply handleRateAdaptationCommand(Firmware &fw, const Command &command)
{
    return runMultiUserRequest(fw, command, kRateAdaptation);
}

constexpr Operation kRows[] = {
    {.ext = 0x1E, .length = {4, 516, 4}, .run = handleBeamformingCommand},
    {.ext = 0x40, .length = {4, 484}, .run = handleMuCommand},
    {.ext = 0x55, .length = {4, 11}, .run = handleRateAdaptationCommand},
};

} // namespace

constinit const std::span<const Operation> kBeamforming = kRows;

} // namespace chip
