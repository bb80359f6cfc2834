// Firmware commands for the records of the chip's own MAC addresses (own-MACs), of BSSs and of stations. A command that
// contradicts existing records is refused.
#include "platform/chip/elements.h"
#include "platform/chip/operations.h"
#include "platform/chip/rates.h"

#include <algorithm>

namespace chip {

namespace {

constexpr std::size_t kHeader = 8; // length of each command's header, before its elements

// Values in the command that updates a station's record (0x25).
constexpr u8 kNewStation = 2;             // flag: the record is for a new station
constexpr u8 kHtRates = 4, kVhtRates = 8; // flags: the station has HT rates or VHT rates
constexpr u8 kVht = 4;                    // PHY mode: the station's highest rate is a VHT rate

constexpr bool isStreamCount(u8 number) { return number >= 1 && number <= 4; }

Address address(View bytes)
{
    Address result;
    std::copy_n(bytes.begin(), result.size(), result.begin());
    return result;
}

Reply updateOwnMac(Firmware &fw, const Command &command)
{
    constexpr u16 kLengths[] = {12};
    std::string wrong;
    const auto list = parseElements(command.payload.from(kHeader), command.half(2), kLengths, wrong);
    const u8 index = command.byte(0);
    State &state = fw.chip.state;

    if (!wrong.empty())
        return refuseCommand(fw, command, wrong);
    if (index >= state.own_macs.size())
        return refuseCommand(fw, command, formatText("no own-MAC %u", index));
    if (list.empty())
        return {};

    const OwnMac wanted{.active = list[0].byte(4) != 0, .band = list[0].byte(5), .address = address(list[0].from(6))};
    if (wanted.band >= state.bands.size())
        return refuseCommand(fw, command, formatText("own-MAC %u in band %u", index, wanted.band));
    for (std::size_t bss = 0; bss < state.bsses.size(); bss++) {
        if (!wanted.active && state.bsses[bss].active && state.bsses[bss].own_mac == index)
            return refuseCommand(fw, command, formatText("own-MAC %u closes while BSS %zu is up", index, bss));
    }
    state.own_macs[index] = wanted;
    return {};
}

// Stores the values of the elements. Fields without an element stay as they are.
void applyBssElements(Bss &bss, Asked::Bss &asked, std::span<const Element> list)
{
    for (const Element &e : list) {
        switch (e.tag()) {
        case 0:
            bss.own_mac = e.byte(5);
            asked.connection_type = e.word(8);
            break;
        case 1:
            asked.network_type = e.word(4);
            bss.active = e.byte(8) != 0;
            asked.beacon_interval = e.half(10);
            bss.bssid = address(e.from(12));
            bss.wmm_set = e.byte(18);
            asked.dtim_period = e.byte(19);
            bss.bmc_wlan_idx = e.byte(20);
            asked.cipher = e.byte(21);
            break;
        case 2:
            asked.channel = e.byte(4);
            asked.centre = e.byte(5);
            asked.centre2 = e.byte(6);
            asked.width = e.byte(7);
            break;
        case 7:
            asked.tsf_offset = e.word(4);
            break;
        case 8:
            asked.broadcast_rate = e.half(4);
            asked.multicast_rate = e.half(6);
            asked.short_preamble = e.byte(8) != 0;
            break;
        case 9:
            asked.synchronised = e.byte(6) != 0;
            break;
        }
    }
}

Reply updateBss(Firmware &fw, const Command &command)
{
    constexpr u16 kLengths[] = {16, 28, 8, 0, 12, 12, 0, 16, 16, 16};
    std::string wrong;
    const auto list = parseElements(command.payload.from(kHeader), command.half(2), kLengths, wrong);
    const u8 index = command.byte(0);
    State &state = fw.chip.state;

    if (!wrong.empty())
        return refuseCommand(fw, command, wrong);
    if (index >= state.bsses.size())
        return refuseCommand(fw, command, formatText("no BSS %u", index));

    Bss wanted = state.bsses[index];
    Asked::Bss asked = fw.asked.bsses[index];
    applyBssElements(wanted, asked, list);
    if (wanted.active) {
        if (wanted.own_mac >= state.own_macs.size() || !state.own_macs[wanted.own_mac].active)
            return refuseCommand(fw, command,
                                 formatText("BSS %u on own-MAC %u, which is not open", index, wanted.own_mac));
        for (std::size_t other = 0; other < state.bsses.size(); other++) {
            if (other != index && state.bsses[other].active && state.bsses[other].own_mac == wanted.own_mac)
                return refuseCommand(fw, command,
                                     formatText("BSS %u on own-MAC %u of BSS %zu", index, wanted.own_mac, other));
        }
    }
    state.bsses[index] = wanted;
    fw.asked.bsses[index] = asked;
    return {};
}

Reply updateStation(Firmware &fw, const Command &command)
{
    constexpr u16 kLengths[] = {20, 52, 44, 24, 36, 8, 12, 0, 8, 8, 12, 12};
    std::string wrong;
    const auto list = parseElements(command.payload.from(kHeader), command.half(2), kLengths, wrong);
    const u8 bss = command.byte(0), index = command.byte(1);
    State &state = fw.chip.state;

    if (!wrong.empty())
        return refuseCommand(fw, command, wrong);
    if (index >= state.stations.size() || bss >= state.bsses.size())
        return refuseCommand(fw, command, formatText("no station %u of BSS %u", index, bss));

    Station &known = state.stations[index];
    Asked::Peer &asked = fw.asked.stations[index];
    for (const Element &e : list) {
        switch (e.tag()) {
        case 0:
            if (e.byte(8) > 2)
                return refuseCommand(fw, command, formatText("station %u in state %u", index, e.byte(8)));
            if (e.byte(8) != 0 && !state.bsses[bss].active)
                return refuseCommand(fw, command, formatText("station %u joins BSS %u, which is down", index, bss));
            if (!known.connected)
                asked.delivers = asked.triggers = asked.period = 0;
            if (e.byte(18) & kNewStation)
                asked.has_ht = asked.has_vht = false;
            known.connected = e.byte(8) != 0;
            known.bss = bss;
            known.qos = e.byte(9) != 0;
            known.aid = e.half(10);
            asked.connection_type = e.word(4);
            asked.state = e.byte(8);
            break;
        case 1:
            if (e.byte(44) == kVht && (e.byte(50) > 9 || !isStreamCount(e.byte(51))))
                return refuseCommand(fw, command,
                                     formatText("highest rate VHT MCS %u, %u streams", e.byte(50), e.byte(51)));
            asked.rates =
                Block(e).byte(21, e.byte(21) & ~(asked.has_ht ? 0 : kHtRates) & ~(asked.has_vht ? 0 : kVhtRates));
            chooseStationRates(*fw.chip.mac, index, asked.rates);
            break;
        case 2:
            if (!isStreamCount(e.byte(7)) || !isStreamCount(e.byte(8)))
                return refuseCommand(fw, command,
                                     formatText("%u transmit and %u receive streams", e.byte(7), e.byte(8)));
            break;
        case 3:
            updateRate(*fw.chip.mac, index, e, asked.rates);
            break;
        case 4:
            fw.asked.profiles[{0xFF, index}] = Block(e.from(4));
            break;
        case 6:
            if (e.byte(4) > 7 || (e.byte(5) != 1 && e.byte(5) != 2))
                return refuseCommand(fw, command,
                                     formatText("agreement of TID %u, direction %u", e.byte(4), e.byte(5)));
            (e.byte(5) == 1 ? asked.sent_ba : asked.received_ba)[e.byte(4)] = e.byte(7) ? e.byte(10) : u8{0};
            break;
        case 9:
            asked.has_ht = true;
            break;
        case 10:
            asked.has_vht = true;
            break;
        case 11:
            asked.delivers = e.byte(4);
            asked.triggers = e.byte(5);
            asked.period = e.byte(6);
            break;
        }
    }
    return {};
}

constexpr Lengths kList{kHeader, kHeader + 304};
constexpr Operation kRows[] = {
    {.ext = 0x25, .length = kList, .run = updateStation, .echoes = true},
    {.ext = 0x26, .length = kList, .run = updateBss, .cores = Cores::Both, .echoes = true},
    {.ext = 0x2A, .length = kList, .run = updateOwnMac, .echoes = true},
};

} // namespace

constinit const std::span<const Operation> kRecords = kRows;

} // namespace chip
