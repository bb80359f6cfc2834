#include "platform/chip/beacons.h"

#include "platform/chip/antenna.h"
#include "platform/chip/firmware.h"
#include "platform/chip/mac_tables.h"

#include <algorithm>

namespace chip {

namespace {

constexpr u64 TIME_UNIT = 1024;
constexpr std::size_t DESCRIPTOR = 32, TIME_STAMP = 24;
constexpr u8 COUNTDOWN_OVER = 0x4F, BEACON_QUEUE[2] = {18, 22};
constexpr u32 BEACONS_SENT = 0x10; // offset in the MIB counters of a band
constexpr u8 TIM = 5;

} // namespace

u64 Beacons::beaconIntervalUs(std::size_t own_mac) const
{
    const State &state = fw.chip.state;
    for (std::size_t i = 0; i < state.bsses.size(); i++)
        if (state.bsses[i].active && state.bsses[i].own_mac == own_mac && fw.asked.bsses[i].beacon_interval)
            return fw.asked.bsses[i].beacon_interval * TIME_UNIT;
    return 100 * TIME_UNIT;
}

void Beacons::restartSchedule()
{
    version++;
    scheduleNextBeacon();
    fw.chip.data->scheduleSending(); // without a beacon, group frames don't wait for a DTIM and can be sent now
}

// Schedules the next beacon. A beacon is due when the clock is a multiple of its interval, so beacons with equal
// intervals are sent together.
void Beacons::scheduleNextBeacon()
{
    const u64 now = fw.chip.now();
    u64 next = ~u64(0);
    for (std::size_t i = 0; i < fw.asked.beacons.size(); i++)
        if (fw.asked.beacons[i].enabled)
            next = std::min(next, (now / beaconIntervalUs(i) + 1) * beaconIntervalUs(i));
    if (next != ~u64(0))
        fw.scheduleAction(next - now, [this, mine = version] {
            if (mine == version)
                sendDueBeacons();
        });
}

void Beacons::sendDueBeacons()
{
    const u64 now = fw.chip.now();
    bool any = false;
    for (std::size_t i = 0; i < fw.asked.beacons.size(); i++) {
        const Asked::Beacon &beacon = fw.asked.beacons[i];
        const Band &band = fw.chip.state.bands[beacon.band];
        if (!beacon.enabled || now % beaconIntervalUs(i) || !band.on || held[beacon.band])
            continue;
        any = true;
        fw.chip.mac->addToMibCounter(beacon.band, BEACONS_SENT, 1);
        sendBeacon(i);
    }
    if (any)
        fw.chip.mac->raisePreBeaconInterrupt();
    scheduleNextBeacon();
}

u32 Beacons::groupEntryOf(std::size_t own_mac) const
{
    for (const Bss &bss : fw.chip.state.bsses)
        if (bss.active && bss.own_mac == own_mac)
            return bss.bmc_wlan_idx;
    return WTBL_ENTRIES;
}

// Returns the end of a TIM element: the bitmap control byte, and the bitmap of the AIDs with buffered frames, without
// the zeros at its ends. The control byte contains the offset of the first remaining byte of the bitmap, which is even.
// Bit 0 of the control byte is set if group frames follow the beacon.
Block Beacons::buildTim(std::size_t own_mac, bool dtim) const
{
    std::array<u8, 252> map{};
    std::size_t first = map.size(), last = 0;
    const auto &stations = fw.chip.state.stations;
    for (u32 i = 0; i < stations.size(); i++) {
        const u32 aid = stations[i].aid & 0x7FF;
        if (!stations[i].known || stations[i].own_mac != own_mac || aid / 8 >= map.size() ||
            !fw.chip.data->isSetInTim(i))
            continue;
        map[aid / 8] |= u8(1 << aid % 8);
        first = std::min<std::size_t>(first, aid / 8 & ~1u);
        last = std::max<std::size_t>(last, aid / 8);
    }
    first = std::min(first, last);
    const u32 group = groupEntryOf(own_mac);
    const bool for_all = dtim && group < WTBL_ENTRIES && fw.chip.data->isSetInTim(group);
    const std::span bitmap = std::span(map).subspan(first, last - first + 1);
    return Block(1 + bitmap.size()).byte(0, first | for_all).overwriteBytes(1, bitmap);
}

void Beacons::sendBeacon(std::size_t own_mac)
{
    Asked::Beacon &beacon = fw.asked.beacons[own_mac];
    if (fw.chip.antenna && beacon.frame.size() > DESCRIPTOR + TIME_STAMP + 12) {
        Block frame(View(beacon.frame).from(DESCRIPTOR));
        const u64 now = fw.chip.now();
        frame.half(22, beacon.sequence++ << 4).word(TIME_STAMP, u32(now)).word(TIME_STAMP + 4, u32(now >> 32));
        if (const std::size_t csa = beacon.csa_at - DESCRIPTOR; beacon.csa_count && csa + 5 <= frame.size())
            frame.byte(csa + 4, beacon.csa_count);
        const std::size_t tim = beacon.tim_at - DESCRIPTOR;
        const bool has_tim = tim + 5 < frame.size() && frame[tim] == TIM && tim + 2 + frame[tim + 1] <= frame.size();
        const u32 count = has_tim && frame[tim + 3] ? u32(now / beaconIntervalUs(own_mac) % frame[tim + 3]) : 0;
        if (has_tim) {
            const Block map = buildTim(own_mac, count == 0);
            const auto at = frame.begin() + std::ptrdiff_t(tim), end = at + 2 + frame[tim + 1];
            frame.byte(tim + 1, 2 + u32(map.size())).byte(tim + 2, count);
            frame.insert(frame.erase(at + 4, end), map.begin(), map.end());
        }
        fw.chip.antenna->sendToMedium({.station = 255,
                                       .band = beacon.band,
                                       .queue = BEACON_QUEUE[beacon.band],
                                       .own_mac = u8(own_mac),
                                       .management = true,
                                       .no_ack = true,
                                       .group = true,
                                       .rate = View(beacon.frame).word(24)},
                                      frame);
        if (const u32 group = groupEntryOf(own_mac); count == 0 && group < WTBL_ENTRIES)
            fw.chip.data->releaseBufferedFrames(group);
    }
    if (beacon.csa_count && --beacon.csa_count == 0)
        fw.report(COUNTDOWN_OVER, Block{u8(own_mac), 0});
}

} // namespace chip
