// Firmware commands for the bands and the MAC: channels, queues, timing, beacons, radar detection and header
// translation.
#include "platform/chip/data_path.h"
#include "platform/chip/mac_tables.h"
#include "platform/chip/operations.h"

#include <algorithm>

namespace chip {

namespace {

constexpr u8 kReasonScan = 9; // reason of a channel switch: off-channel for a scan
// Reasons in the command that sets the receive antennas. For a background scan or an off-channel CAC, the second
// receive path leaves the band's channel, moves to the next channel, or returns.
constexpr u8 kReasonBackgroundStart = 6, kReasonBackgroundNext = 7, kReasonBackgroundStop = 8;

Reply refuseBand(Firmware &fw, const Command &command, u8 band)
{
    return refuseCommand(fw, command, formatText("no band %u", band));
}

// --- power states: number 5 is a band's radio ------------------------------------------------------------

Reply setRadioEnabled(Firmware &fw, const Command &command)
{
    constexpr u8 both = 2;
    const u8 kind = command.byte(0), wanted = command.byte(1), band = command.byte(20);
    if (band > both)
        return refuseBand(fw, command, band);
    if (kind != 5)
        return {};
    if (wanted != 1 && wanted != 2)
        return refuseCommand(fw, command, formatText("radio state %u", wanted));
    for (u8 i = 0; i < both; i++)
        if (band == i || band == both)
            fw.chip.state.bands[i].on = wanted == 2;
    fw.chip.data->scheduleSending();
    return {};
}

// --- channels --------------------------------------------------------------------------------------------

Asked::Tuning readTuning(const Command &command)
{
    Asked::Tuning result{.reason = command.byte(5), .power_drop = command.byte(16)};
    std::copy_n(command.payload.begin() + 20, result.limits.size(), result.limits.begin());
    std::copy_n(command.payload.begin() + 69, result.stream_deltas.size(), result.stream_deltas.begin());
    return result;
}

std::string findChannelError(const Command &command)
{
    if (command.byte(0) == 0 || command.byte(1) == 0 || command.byte(2) > 6 || command.byte(6) >= 2)
        return formatText("channel %u, centre %u, width %u in band %u", command.byte(0), command.byte(1),
                          command.byte(2), command.byte(6));
    return {};
}

Reply switchChannel(Firmware &fw, const Command &command)
{
    if (const std::string why = findChannelError(command); !why.empty())
        return refuseCommand(fw, command, why);
    Band &band = fw.chip.state.bands[command.byte(6)];
    band.control_channel = command.byte(0);
    band.central_channel = command.byte(1);
    band.central_channel2 = command.byte(7);
    band.bandwidth = command.byte(2);
    band.tx_streams = command.byte(3);
    band.rx_streams = command.byte(4);
    band.scanning = command.byte(5) == kReasonScan;
    band.tuned_at = fw.chip.now();
    fw.chip.data->scheduleSending(); // sends the frames that were held back during an off-channel period
    fw.asked.bands[command.byte(6)].channel = readTuning(command);
    return {};
}

// Sets which antennas of a band receive. For a background scan or an off-channel CAC, the host also tunes some antennas
// to another channel with this command.
Reply setAntennaPath(Firmware &fw, const Command &command)
{
    if (const std::string why = findChannelError(command); !why.empty())
        return refuseCommand(fw, command, why);
    Asked::Tuning &path = fw.asked.bands[command.byte(6)].path = readTuning(command);
    path.rx_path = command.byte(4);
    path.channel = command.byte(0);
    if (path.reason == kReasonBackgroundStop)
        fw.asked.background = {};
    else if ((path.reason == kReasonBackgroundStart || path.reason == kReasonBackgroundNext) && command.byte(6) == 1)
        fw.asked.background = {command.byte(0), command.byte(1), command.byte(2)};
    return {};
}

// --- queues and timing -----------------------------------------------------------------------------------
// The commands for queues and timing also write settings to MAC registers, where the host can read them.

void updateTxopRegister(Chip &chip, u32 queue, u16 txop) // only WMM sets 0 and 1 have registers
{
    constexpr u32 kBursts[] = {0x21014, 0x21010, 0x2101C, 0x21018}; // each register has the values of two queues
    if (queue / 2 >= std::size(kBursts))
        return;
    u32 &both = chip.word(kBursts[queue / 2]);
    both = queue % 2 ? (both & 0xFFFF) | u32(txop) << 16 : (both & 0xFFFF0000) | txop;
}

Reply setEdcaParameters(Firmware &fw, const Command &command)
{
    const u8 count = command.byte(0);
    // The command has entries for the four queues of a WMM set, for one queue, or for none.
    if (command.payload.size() != 4 + 8u * count || (count > 1 && count != 4))
        return refuseCommand(fw, command, formatText("%u entries", count));
    for (std::size_t at = 4; at < command.payload.size(); at += 8) {
        const View entry = command.payload.from(at, 8);
        if (entry.byte(0) >= fw.asked.queues.size())
            return refuseCommand(fw, command, formatText("queue %u", entry.byte(0)));
        Asked::Queue &queue = fw.asked.queues[entry.byte(0)];
        const u8 marked = entry.byte(1);
        if (marked & 1)
            queue.aifsn = entry.byte(2);
        if (marked & 2)
            queue.cw_min = entry.byte(3);
        if (marked & 4)
            queue.cw_max = entry.half(4);
        if (marked & 8)
            updateTxopRegister(fw.chip, entry.byte(0), queue.txop = entry.half(6));
    }
    return {};
}

Reply handleSlotTimeCommand(Firmware &fw, const Command &command)
{
    return setSlotAndIfsTimes(fw, command, command.payload);
}

Reply setRtsAndProtection(Firmware &fw, const Command &command)
{
    const u8 kind = command.byte(0), band = command.byte(1);
    if (kind < 1 || kind > 2 || band >= 2)
        return refuseCommand(fw, command, formatText("kind %u in band %u", kind, band));
    auto &kept = kind == 1 ? fw.asked.bands[band].rts : fw.asked.bands[band].protection;
    std::copy(command.payload.begin(), command.payload.end(), kept.begin());
    if (band == 0 && kind == 1)
        fw.chip.word(0x20A5C) = (command.word(4) & 0xFFFFF) | command.word(8) << 25;
    if (band == 0 && kind == 2) { // bytes 4 to 11: long NAV, mixed mode, greenfield, 40 MHz, RIFS, 80 MHz, 160 MHz, ERP
        constexpr u8 kBits[] = {19, 16, 17, 20, 21, 22, 23};
        u32 modes = (command.byte(11) & 0x1Fu) << 24;
        for (std::size_t i = 0; i < std::size(kBits); i++)
            modes |= u32(command.byte(4 + i) != 0) << kBits[i];
        fw.chip.word(0x20A58) = (fw.chip.word(0x20A58) & ~0x1FFB0000u) | modes;
    }
    return {};
}

// The first byte disables (0) or enables (1) the MAC of a band, or permits it to send data again after radar was
// detected (2).
Reply setBandMacEnabled(Firmware &fw, const Command &command)
{
    if (command.byte(0) > 2 || command.byte(1) >= 2)
        return refuseCommand(fw, command, formatText("%u for band %u", command.byte(0), command.byte(1)));
    fw.asked.bands[command.byte(1)].mac_enabled = command.byte(0) != 0;
    if (command.byte(0) == 2) {
        fw.asked.bands[command.byte(1)].silenced_by_radar = false;
        fw.chip.data->scheduleSending();
    }
    return {};
}

// --- assignment of resources to bands --------------------------------------------------------------------

// There are 32 repeater clients. Their addresses are in State::own_macs, from index 32 on. In the command that assigns
// resources to bands, their type is kRepeaterClientType. Asked::repeated has two entries for each client: its own
// address, and then the address of its root access point.
constexpr u8 kRepeaterClients = 32, kRepeaterClientType = 4;

void updateRepeaterAddress(Firmware &fw, u8 proxy)
{
    const auto address = fw.asked.repeated.find(u8(2 * proxy));
    const auto band = fw.asked.band_of.find({kRepeaterClientType, proxy});
    OwnMac &own = fw.chip.state.own_macs[kRepeaterClients + proxy];
    own.address = address == fw.asked.repeated.end() ? Address{} : address->second;
    own.active = own.address != Address{};
    own.band = band == fw.asked.band_of.end() ? u8{0} : band->second;
}

Reply setOrReadBandAssignments(Firmware &fw, const Command &command)
{
    const u8 count = command.byte(1);
    if (count > 64)
        return refuseCommand(fw, command, formatText("%u entries", count));

    Block answer = unsetBytes(4 * (count + 1u)).byte(0, fw.asked.dual_band).byte(1, count);
    for (std::size_t at = 4; at < 4 + 4u * count; at += 4) {
        const std::pair<u8, u8> what{command.byte(at), command.byte(at + 1)};
        const u8 band = command.byte(at + 2);
        if (what.first > 7 || band > 1)
            return refuseCommand(fw, command,
                                 formatText("type %u, index %u in band %u", what.first, what.second, band));
        if (command.sets())
            fw.asked.band_of[what] = band;
        if (command.sets() && what.first == kRepeaterClientType && what.second < kRepeaterClients)
            updateRepeaterAddress(fw, what.second);
        const auto known = fw.asked.band_of.find(what);
        answer.byte(at, what.first).byte(at + 1, what.second);
        answer.byte(at + 2, known == fw.asked.band_of.end() ? 0 : known->second);
    }
    if (!command.sets())
        return own(answer);
    fw.asked.dual_band = command.byte(0) != 0;
    return {};
}

// --- queries about the MAC -------------------------------------------------------------------------------

Reply readMacInformation(Firmware &fw, const Command &command)
{
    const u16 kind = command.half(0);
    const u8 index = command.byte(4);
    MacTables &mac = *fw.chip.mac;
    switch (kind) {
    case 1: // time for which the band's channel was busy
        if (index >= 2)
            return refuseBand(fw, command, index);
        return own(unsetBytes(8).word(4, fw.chip.peek(0x24848 + 0x200 * index) & 0xFFFFFF));
    case 2:
        return own(unsetBytes(12).word(4, u32(mac.tsf())).word(8, u32(mac.tsf() >> 32)));
    case 4: {
        if (index > 24)
            return refuseCommand(fw, command, formatText("%u queues", index));
        Block answer = unsetBytes(8 * (index + 1u)).byte(4, index);
        for (std::size_t i = 0; i < index; i++) {
            const u32 number = command.word(8 + 4 * i);
            if (number >= fw.asked.queues.size())
                return refuseCommand(fw, command, formatText("queue %u", number));
            const Asked::Queue &queue = fw.asked.queues[number];
            answer.byte(8 + 8 * i, number).byte(10 + 8 * i, queue.aifsn).byte(11 + 8 * i, queue.cw_min);
            answer.half(12 + 8 * i, queue.cw_max).half(14 + 8 * i, queue.txop);
        }
        return own(answer);
    }
    case 5: // interrupt counters, which may begin at any number
        return own(unsetBytes(4 * (command.byte(5) + 2u)).half(0, kind).byte(4, command.byte(5)));
    default:
        return refuseCommand(fw, command, formatText("kind %u", kind));
    }
}

// --- beacons and radar -------------------------------------------------------------------------------------

// Returns what is wrong with a beacon template, or nullptr. The command has the offsets of the TIM and of the channel
// switch element in the template. The TIM must be there, and during a countdown also the channel switch element.
const char *findBeaconError(const Command &command, View frame)
{
    constexpr u8 kTim = 5, kChannelSwitch = 37, kQueues[] = {18, 22};
    const auto leadsTo = [&](u16 at, u8 element) { return at < frame.size() && frame.byte(at) == element; };
    if (frame.size() < 32 || (frame.word(0) >> 26 & 0x1F) != kQueues[command.byte(3)])
        return "its descriptor names another queue than the band's beacons have";
    if (!leadsTo(command.half(10), kTim))
        return "no TIM where it should be";
    if (command.byte(524) && !leadsTo(command.half(6), kChannelSwitch))
        return "a count, but no channel switch where it should be";
    return nullptr;
}

Reply updateBeacon(Firmware &fw, const Command &command)
{
    const u8 own_mac = command.byte(0);
    const bool enabled = command.byte(1) != 0, tim = command.byte(4) != 0;
    const u16 length = command.half(8);
    if (own_mac >= fw.asked.beacons.size() || command.byte(3) >= 2 || length > 512)
        return refuseCommand(fw, command,
                             formatText("%u bytes for own-MAC %u in band %u", length, own_mac, command.byte(3)));

    Asked::Beacon &beacon = fw.asked.beacons[own_mac];
    const Block frame(command.payload.from(12, length));
    if (const char *wrong = enabled ? findBeaconError(command, frame) : nullptr)
        fw.chip.reportViolation(formatText("beacon of own-MAC %u: %s", own_mac, wrong), false);
    if (tim) {
        beacon.tim = frame;
        return {};
    }
    beacon = {.enabled = enabled,
              .band = command.byte(3),
              .tim_at = command.half(10),
              .csa_at = command.half(6),
              .csa_count = command.byte(524),
              .frame = frame,
              .tim = beacon.tim,
              .sequence = beacon.sequence};
    for (Bss &bss : fw.chip.state.bsses)
        if (bss.active && bss.own_mac == own_mac)
            bss.beacon = enabled;
    fw.beacons.restartSchedule();
    return {};
}

// Byte 0 stops (0) or starts (1) the radar detector, or silences the band for a CAC (4). 5 and 6 end this silence.
Reply controlRadarDetection(Firmware &fw, const Command &command)
{
    const u8 wanted = command.byte(0), band = command.byte(1);
    if (band >= 2)
        return refuseBand(fw, command, band);
    if (wanted <= 1)
        fw.asked.detectors[band] = wanted == 1;
    if (wanted >= 4 && wanted <= 6) {
        fw.beacons.setBandSilenced(band, wanted == 4);
        fw.chip.data->scheduleSending();
    }
    return {};
}

Reply setRepeaterAddresses(Firmware &fw, const Command &command)
{
    if (command.payload.size() != 12 + 8u * command.byte(10))
        return refuseCommand(fw, command, formatText("%u addresses", command.byte(10)));
    for (std::size_t at = 12; at < command.payload.size(); at += 8) {
        if (command.byte(at) >= 2 * kRepeaterClients)
            return refuseCommand(fw, command, formatText("place %u for an address", command.byte(at)));
        Address &address = fw.asked.repeated[command.byte(at)];
        std::copy_n(command.payload.begin() + static_cast<std::ptrdiff_t>(at) + 2, address.size(), address.begin());
        updateRepeaterAddress(fw, command.byte(at) / 2);
    }
    return {};
}

// Stores whether the host wants received data as 802.3 frames, or changes the list of EtherTypes that shall stay in
// 802.11 frames. The data path uses neither of these settings.
Reply setHeaderTranslation(Firmware &fw, const Command &command)
{
    if (command.byte(0) > 1)
        return refuseCommand(fw, command, formatText("kind %u", command.byte(0)));
    if (command.byte(0) == 0)
        fw.asked.translates = command.byte(1) != 0;
    else if (command.byte(5))
        fw.asked.untranslated[command.byte(4)] = command.half(6);
    else
        fw.asked.untranslated.erase(command.byte(4));
    return {};
}

constexpr Operation kRows[] = {
    {.ext = 0x06, .length = {4}}, // switches the receiver off
    {.ext = 0x07, .length = {32}, .run = setRadioEnabled},
    {.ext = 0x08, .length = {76}, .run = switchChannel},
    {.ext = 0x1B, .length = {4}}, // power management bit for a station
    {.ext = 0x27, .length = {4, 36, 8}, .run = setEdcaParameters},
    {.ext = 0x28, .length = {12}, .run = handleSlotTimeCommand},
    {.ext = 0x3A, .length = {4}, .run = controlRadarDetection},
    {.ext = 0x3C, .length = {104}, .run = readMacInformation},
    {.ext = 0x3E, .length = {12}, .run = setRtsAndProtection},
    {.ext = 0x3F, .length = {12}}, // reverse direction grants
    {.ext = 0x42, .length = {8}},  // sniffer mode
    {.ext = 0x43, .length = {8}},  // control of the host interface
    {.ext = 0x45, .length = {260}, .run = setOrReadBandAssignments},
    {.ext = 0x46, .length = {4}, .run = setBandMacEnabled},
    {.ext = 0x47, .length = {8}, .run = setHeaderTranslation},
    {.ext = 0x48, .length = {12, 12 + 8 * 64, 8}, .run = setRepeaterAddresses},
    {.ext = 0x49, .length = {528}, .run = updateBeacon},
    {.ext = 0x4D, .length = {4}}, // notice: a background scan or an off-channel CAC begins or ends
    {.ext = 0x4E, .length = {76}, .run = setAntennaPath},
    {.ext = 0x70, .length = {4}}, // energy detection (EDCCA)
    {.ext = 0x73, .length = {4}}, // power saving of an access point without stations
};

} // namespace

Reply setSlotAndIfsTimes(Firmware &fw, const Command &command, View times)
{
    const u8 idx = times.byte(6);
    if (idx >= 2)
        return refuseBand(fw, command, idx);
    Asked::Band &band = fw.asked.bands[idx];
    band.slot_time = times.byte(0);
    band.sifs = times.byte(1);
    band.rifs = times.byte(2);
    band.eifs = times.half(4);
    fw.chip.word(idx ? 0x21074 : 0x210A4) =
        (band.eifs & 0x1FFu) | (band.rifs & 0x1Fu) << 10 | (band.sifs & 0x7Fu) << 16 | (band.slot_time & 0x7Fu) << 24;
    return {};
}

constinit const std::span<const Operation> kRadio = kRows;

} // namespace chip
