// Firmware commands for calibration, transmit power, temperature and test mode.
#include "platform/chip/data_path.h"
#include "platform/chip/operations.h"

#include <algorithm>

namespace chip {

namespace {

bool isAllZero(View bytes)
{
    return std::all_of(bytes.begin(), bytes.end(), [](u8 value) { return value == 0; });
}

// Returns the result of a simulated calibration. No byte is 0, and each seed (the frequency or item) gives other bytes.
Block makeCalibrationData(std::size_t length, u32 seed)
{
    Block result(length);
    for (u8 &value : result)
        value = static_cast<u8>((seed = seed * 69069 + 1) >> 24 | 1);
    return result;
}

// --- calibration of one channel: DC offset (0x59) and predistortion (0x60) ----------------------------------

Reply transferChannelCalibration(Firmware &fw, const Command &command)
{
    // kByItself: offset of a byte. If this byte is 1, the chip calibrates itself, and ignores the host's data
    constexpr u8 kToChip = 1, kByItself = 9;
    const u16 frequency = command.half(4);
    const View data = command.payload.from(12);
    Block &kept = fw.asked.calibration[{command.ext, frequency}];

    Block answer = unsetBytes(command.payload.size());
    // byte 6: bandwidth, byte 9: the result is valid
    answer.byte(0, command.byte(0)).half(4, frequency).byte(6, command.byte(7)).byte(9, 1);
    if (command.byte(0) == kToChip) {
        const bool by_itself = command.byte(kByItself) == 1;
        if (!by_itself && isAllZero(data))
            return refuseCommand(fw, command, formatText("a calibration of zeros for %u MHz", frequency));
        kept = by_itself ? Block{} : Block(data);
        return own(answer);
    }
    return own(answer.overwriteBytes(12, kept.empty() ? makeCalibrationData(data.size(), frequency) : kept));
}

// --- calibration of all channels (0x76), and how the host restores its results (0x62 to 0x67) ---------------

struct Item {
    u8 ext;
    std::size_t length;
};
constexpr Item kLowPass{0x62, 224}, kTxIq{0x63, 1300}, kTxDc{0x64, 1300}, kRxGroup{0x66, 1352}, kRxFilter{0x65, 868};

// Sends an event with the result of each requested item. Items and channel groups are bit maps. The order of the events
// is fixed: the host stores all results when it receives the event for kRxFilter.
Reply reportCalibrationResults(Firmware &fw, const Command &command)
{
    const u16 groups = command.half(0);
    const u8 items = command.byte(2);
    if (!(groups & 0x1FF) || groups > 0x1FF || !items || items > 0x1F)
        return refuseCommand(fw, command, formatText("items %x of groups %x", items, groups));

    u64 when = 0;
    const auto send = [&](const Item &item, u32 group) {
        Block result = makeCalibrationData(item.length, item.ext + group);
        // byte 0: the host shall store the result, byte 1: the result is valid
        result.byte(0, 1).byte(1, 1).half(2, groups);
        if (item.ext == kRxGroup.ext)
            result.word(4, group);
        fw.scheduleAction(when += 200, [&fw, ext = item.ext, result] { fw.report(ext, result); });
    };
    if (items & 1)
        send(kLowPass, 0);
    if (items & 2)
        send(kTxIq, 0);
    if (items & 4)
        send(kTxDc, 0);
    for (u32 group = 0; items & 0x10 && group < 9; group++) {
        if (groups & 1 << group)
            send(kRxGroup, group);
    }
    if (items & 8)
        send(kRxFilter, 0);
    return {};
}

Reply storeCalibration(Firmware &fw, const Command &command)
{
    const u32 group = command.ext == kRxGroup.ext ? command.word(4) : 0;
    if (group > 8)
        return refuseCommand(fw, command, formatText("channel group %u", group));
    fw.asked.calibration[{command.ext, group}] = Block(command.payload);
    return {};
}

// --- transmit power (0x58): the first byte is the action ----------------------------------------------------

constexpr u8 kPowerReport = 0x58;
constexpr std::size_t kPowerActions[] = {4, 4, 4, 28, 4, 8, 4, 4, 8, 4, 8, 4, 4};

// Offsets in the report on the transmit power rules. Each value has one byte. Most values exist twice, for band 0 and
// then for band 1.
enum Report : std::size_t {
    Amplifier = 1, // two bytes: whether 2.4 GHz and 5 GHz have external amplifiers
    LimitsOn = 4,  // two bytes: whether the power limits of band 0 and band 1 are on
    Limits = 6,    // band 0: limits of 49 rates, then offsets for 1 to 4 streams. The same for band 1 begins at byte 61
    PercentOn = 116,
    PowerDrop = 118,
    BackoffOn = 120,
    // The power backoff has 10 values for each band. BackoffWith: values with beamforming. BackoffWithout: values
    // without beamforming. BackoffNow: values that the MAC uses.
    BackoffWith = 122,
    BackoffWithout = 142,
    BackoffNow = 162,
    UpperBound = 182, // upper bound of the transmit power: whether it is on, its value, and the value that the MAC uses
    Compensation = 185, // whether the temperature compensation is on, and its value
    // band 0: power of 49 rates in the MAC, then the highest and lowest power. The same for band 1 begins at byte 243
    MacPower = 188,
    ReportSize = 298,
};

Block buildPowerReport(Firmware &fw)
{
    constexpr std::size_t kNextBand = 55;
    constexpr u8 kMost = 63;
    Block report = unsetBytes(ReportSize);
    report.byte(0, 0).byte(Amplifier, 1).byte(Amplifier + 1, 1);
    for (u8 band = 0; band < 2; band++) {
        const Asked::Band &asked = fw.asked.bands[band];
        const auto &limits = asked.channel.limits;
        const auto on = [&](u8 action) { return fw.asked.power[{action, band}]; };
        report.byte(LimitsOn + band, on(0)).byte(PercentOn + band, on(1)).byte(BackoffOn + band, on(2));
        report.byte(PowerDrop + band, asked.channel.power_drop);
        report.overwriteBytes(Limits + kNextBand * band, limits);
        report.overwriteBytes(Limits + kNextBand * band + limits.size(), asked.channel.stream_deltas);
        report.overwriteBytes(BackoffWith + 10 * band, asked.bf_backoff[0]);
        report.overwriteBytes(BackoffWithout + 10 * band, asked.bf_backoff[1]);
        report.overwriteBytes(BackoffNow + 10 * band, asked.bf_backoff[on(2) ? 0 : 1]);
        report.overwriteBytes(MacPower + kNextBand * band, limits)
            .byte(MacPower + kNextBand * band + limits.size(), kMost);
        report.byte(MacPower + kNextBand * band + limits.size() + 1, 0);
    }
    report.byte(UpperBound, fw.asked.power[{4, 0}]).byte(UpperBound + 1, kMost).byte(UpperBound + 2, kMost);
    return report.byte(Compensation, 1).byte(Compensation + 1, static_cast<u8>(fw.temperature));
}

Reply controlTxPowerFeature(Firmware &fw, const Command &command)
{
    const u8 action = command.byte(0);
    if (action >= std::size(kPowerActions) || command.payload.size() != kPowerActions[action])
        return refuseCommand(fw, command, formatText("action %u", action));
    switch (action) {
    case 0:
    case 1:
    case 2: // actions 0 to 2 switch a power rule of a band on or off
        if (command.byte(2) >= 2)
            return refuseCommand(fw, command, formatText("no band %u", command.byte(2)));
        fw.asked.power[{action, command.byte(2)}] = command.byte(1);
        return {};
    case 3: {
        if (command.byte(1) >= 2)
            return refuseCommand(fw, command, formatText("no band %u", command.byte(1)));
        auto &tables = fw.asked.bands[command.byte(1)].bf_backoff;
        std::copy_n(command.payload.begin() + 4, 10, tables[0].begin());
        std::copy_n(command.payload.begin() + 16, 10, tables[1].begin());
        return {};
    }
    case 7:
        if (command.byte(1))
            fw.scheduleAction(100, [&fw] { fw.report(kPowerReport, buildPowerReport(fw)); });
        return {};
    case 11: // external amplifiers; with 0 in byte 1, the firmware reports whether they are present
        if (command.byte(1) == 0)
            fw.scheduleAction(100, [&fw] { fw.report(kPowerReport, Block{2, fw.external_amplifiers}); });
        return {};
    default:
        fw.asked.power[{action, 0}] = command.byte(1);
        return {};
    }
}

Reply setPowerTable(Firmware &fw, const Command &command)
{
    fw.asked.tables = Block(command.payload.from(4));
    return {};
}

Reply readTxPowerLimit(Firmware &fw, const Command &command)
{
    const u8 band = command.byte(2);
    if (band >= 2)
        return refuseCommand(fw, command, formatText("no band %u", band));
    return own(Block{command.byte(0), command.byte(1), fw.asked.bands[band].channel.limits[0], band});
}

// --- temperature ---------------------------------------------------------------------------------------------

Reply readTemperature(Firmware &fw, const Command &command)
{
    const u32 value =
        command.byte(0) == 0 ? static_cast<u32>(fw.temperature) : 0x200u + static_cast<u32>(fw.temperature);
    return own(unsetBytes(8).word(0, value));
}

Reply setThermalProtection(Firmware &fw, const Command &command)
{
    if (command.byte(11) > 1)
        return refuseCommand(fw, command, formatText("sub-command %u", command.byte(11)));
    if (command.byte(11) == 0)
        fw.asked.thermal = Block(command.payload);
    return {};
}

// --- test mode -----------------------------------------------------------------------------------------------

// Functions of the RF test command (0x04). A tone or a carrier continues until its Off function. The offset of the band
// in the command depends on the function.
enum RfFunction : u32 { kToneOn = 3, kToneOff, kCarrierOn, kCarrierOff, kCaptured = 12 };

Reply setTestSignalEnabled(Firmware &fw, const Command &command, u32 function)
{
    const u32 band = function == kToneOn      ? command.word(20)
                     : function == kCarrierOn ? command.byte(14)
                                              : command.word(8);
    if (band >= 2)
        return refuseCommand(fw, command, formatText("no band %u", band));
    auto &test = fw.asked.bands[band].test;
    (function <= kToneOff ? test.tone : test.carrier) = function == kToneOn || function == kCarrierOn;
    return own(unsetBytes(8).word(0, function));
}

// Runs an RF test function, or sets the operation mode. Functions 1 and 2 run or skip calibrations. If the host selects
// all calibrations at once (0x80000000), the response is longer.
Reply runRfTest(Firmware &fw, const Command &command)
{
    if (command.byte(0) > 1)
        return refuseCommand(fw, command, formatText("action %u", command.byte(0)));
    if (command.byte(0) == 0) {
        fw.asked.test_mode = command.word(4);
        return own(unsetBytes(8));
    }
    const u32 function = command.word(4);
    if (function < 1 || function > 16)
        return refuseCommand(fw, command, formatText("function %u", function));
    if (function >= kToneOn && function <= kCarrierOff)
        return setTestSignalEnabled(fw, command, function);
    if (function == kCaptured)
        fw.scheduleAction(200, [&fw] {
            Block result = unsetBytes(32).word(0, kCaptured).word(4, 24);
            for (std::size_t i = 0; i < fw.captured.size(); i++)
                result.word(8 + 4 * i, fw.captured[i]);
            fw.report(0x04, result);
        });
    const bool everything = function <= 2 && command.word(8) == 0x80000000;
    return own(unsetBytes(everything ? 112 : 8).word(0, function));
}

// Switches parts of a band's MAC. Selector 1 is the transmitter, 2 the receiver, 3 and 4 are both. Selector 6 is the
// receiver with a receive vector for each frame.
Reply setTestMacEnabled(Firmware &fw, const Command &command)
{
    const u8 selector = command.byte(4), band = command.byte(6);
    if (band >= 2 || !selector || selector > 6 || selector == 5)
        return refuseCommand(fw, command, formatText("switch %u of band %u", selector, band));
    auto &test = fw.asked.bands[band].test;
    const bool on = command.byte(5) != 0, both = selector == 3 || selector == 4;
    if (selector == 1 || both)
        test.sends = on;
    if (selector == 2 || both)
        test.hears = on;
    if (selector == 6)
        test.vectors = on;
    fw.chip.data->scheduleSending();
    return {};
}

// Test mode functions for the automatic power corrections, in the order of Asked::Band::Test::corrects. sets: number of
// the function that switches a correction on or off. tells: number of the function that reads whether it is on.
constexpr struct {
    u8 sets, tells;
} kCorrections[] = {{5, 12}, {6, 13}, {8, 14}};

Reply runTestFunction(Firmware &fw, const Command &command)
{
    const u8 function = command.byte(1);
    if (function > 27)
        return refuseCommand(fw, command, formatText("function %u", function));
    auto &kept = fw.asked.test_functions;
    auto &bands = fw.asked.bands;
    for (std::size_t i = 0; i < std::size(kCorrections); i++) {
        const auto [sets, tells] = kCorrections[i];
        const u8 band = command.byte(function == sets ? 5 : 4);
        if ((function == sets || function == tells) && band >= bands.size())
            return refuseCommand(fw, command, formatText("no band %u", band));
        if (function == tells)
            return own(unsetBytes(8).byte(0, function).byte(4, bands[band].test.corrects[i]).byte(5, band));
        if (function == sets)
            bands[band].test.corrects[i] = command.byte(4) != 0;
    }
    switch (function) {
    case 1:
        kept[function] = Block(command.payload);
        return setTestMacEnabled(fw, command);
    case 3: // receive filter: byte 4 or 5 permits frames to other receivers
        if (command.byte(6) >= 2)
            return refuseCommand(fw, command, formatText("no band %u", command.byte(6)));
        kept[function] = Block(command.payload);
        bands[command.byte(6)].test.for_others = command.byte(4) || command.byte(5);
        return {};
    case 9:
        if (command.byte(5) >= 2)
            return refuseCommand(fw, command, formatText("no band %u", command.byte(5)));
        kept[function] = Block(command.payload);
        bands[command.byte(5)].test.only_length = command.byte(4) ? command.word(8) : 0;
        return {};
    case 11: { // reads the frequency offset, which function 10 has set
        const Block &offset = kept[10];
        return own(unsetBytes(8).word(4, offset.empty() ? 0 : View(offset).word(4)));
    }
    case 19:
        kept[function] = Block(command.payload);
        return setSlotAndIfsTimes(fw, command, command.payload.from(4));
    case 22: // reads whether a setting is on, which is always true
        return own(unsetBytes(8).byte(0, function).byte(4, 1).byte(5, command.byte(4)));
    default:
        kept[function] = Block(command.payload);
        return {};
    }
}

Reply reportVerifyPassed(Firmware &, const Command &)
{
    return own(unsetBytes(4).byte(0, 1)); // the verification has passed
}

// --- capture of raw samples (0x56) ---------------------------------------------------------------------------

Reply captureSamples(Firmware &fw, const Command &command)
{
    // register that the host polls, and its bit for a capture in progress
    constexpr u32 kStatus = 0x810C0090, kCapturing = 2;
    constexpr u8 kSamples = 0x50;
    const u32 function = command.word(0);
    if (function == 0) {
        fw.chip.pokeAt(kStatus, fw.chip.peekAt(kStatus) | kCapturing);
        fw.scheduleAction(2000, [&fw] { fw.chip.pokeAt(kStatus, fw.chip.peekAt(kStatus) & ~kCapturing); });
        return {};
    }
    if (function != 2)
        return refuseCommand(fw, command, formatText("function %u", function));
    for (u32 packet = 0; packet < 128; packet++) {
        fw.scheduleAction(100 + 50 * packet, [&fw, packet] {
            Block samples = unsetBytes(12 + 4 * 256);
            samples.word(8, packet);
            for (u32 i = 0; i < 256; i++)
                samples.word(12 + 4 * i, (packet << 8 | i) * 0x01010101u);
            fw.report(kSamples, samples);
        });
    }
    return {};
}

// --- time of flight (0x44) -------------------------------------------------------------------------------------

Reply reportTimeOfFlight(Firmware &fw, const Command &command)
{
    constexpr u8 kTimingReport = 0x51;
    constexpr std::size_t kMeasurement = 28;
    if (command.byte(4))
        fw.scheduleAction(500, [&fw] {
            const Block measurement = Block(kMeasurement).word(0, 4u << 29 | kMeasurement);
            fw.report(kTimingReport, unsetBytes(52).overwriteBytes(0, measurement).word(48, 1));
        });
    return {};
}

constexpr Operation kRows[] = {
    {.ext = 0x04, .length = {52}, .run = runRfTest},
    {.ext = 0x11, .length = {912}, .run = setPowerTable},
    {.ext = 0x12, .length = {20}}, // settings of the calibration by temperature
    {.ext = 0x1C, .length = {8}, .run = readTxPowerLimit},
    {.ext = 0x23, .length = {16}, .run = setThermalProtection},
    {.ext = 0x24, .length = {4}}, // disables the switching of clocks
    {.ext = 0x2C, .length = {4}, .run = readTemperature},
    {.ext = 0x2D, .length = {8}}, // calibration of the timing measurement
    {.ext = 0x3D, .length = {16}, .run = runTestFunction},
    {.ext = 0x44, .length = {12}, .run = reportTimeOfFlight},
    {.ext = 0x56, .length = {48}, .run = captureSamples},
    {.ext = 0x58, .length = {4, 28, 4}, .run = controlTxPowerFeature},
    {.ext = 0x59, .length = {268}, .run = transferChannelCalibration},
    {.ext = 0x60, .length = {228}, .run = transferChannelCalibration},
    {.ext = 0x61, .length = {4}, .run = reportVerifyPassed},
    {.ext = kLowPass.ext, .length = {kLowPass.length}, .run = storeCalibration},
    {.ext = kTxIq.ext, .length = {kTxIq.length}, .run = storeCalibration},
    {.ext = kTxDc.ext, .length = {kTxDc.length}, .run = storeCalibration},
    {.ext = kRxFilter.ext, .length = {kRxFilter.length}, .run = storeCalibration},
    {.ext = kRxGroup.ext, .length = {kRxGroup.length}, .run = storeCalibration},
    {.ext = 0x67, .length = {4}}, // calibrates everything for which the host has sent no stored result
    {.ext = 0x6D, .length = {4}},
    {.ext = 0x76, .length = {4}, .run = reportCalibrationResults},
    {.ext = 0x77, .length = {24}}, // restores the trim of the power amplifiers
    {.ext = 0x79, .length = {4}},  // mode of the recalibration by temperature
};

} // namespace

constinit const std::span<const Operation> kCalibration = kRows;

} // namespace chip
