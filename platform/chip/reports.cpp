// Events that the firmware sends without a command.
#include "platform/chip/firmware.h"

#include <algorithm>
#include <cstdlib>

namespace chip {

namespace {

constexpr u8 kLog = 0x13, kBeaconLost = 0x1A, kThermal = 0x22, kDump = 0x23, kBurst = 0x2F, kRadar = 0x3A,
             kCacEnd = 0x3E, kBlockAckSuggestion = 0x4E, kPower = 0x58, kQam256 = 0x6B;

std::span<const u8> bytes(const std::string &text) { return {reinterpret_cast<const u8 *>(text.data()), text.size()}; }

} // namespace

void Firmware::sendLogText(const std::string &line, Core core) { report(kLog, bytes(line), core); }

void Firmware::sendAssertionText(const std::string &line) { report(kDump, bytes(line)); }

void Firmware::reportBeaconLoss(const Address &own_mac, u8 reason)
{
    report(kBeaconLost, Block(own_mac).append(Block{reason}));
}

// Stores the temperature, and sends an event if it has reached a level that the host has set. A real chip then
// transmits less (reason 0), transmits normally again (1), or switches its radio off (2). The model only sends the
// event.
void Firmware::changeTemperature(s32 degrees)
{
    const s32 before = temperature;
    temperature = degrees;
    if (asked.thermal.empty())
        return;
    const View levels(asked.thermal);
    const auto tell = [&](u8 type, u8 reason) { report(kThermal, Block{type, static_cast<u8>(degrees), reason}); };
    const s32 high = levels.byte(1), low = static_cast<s8>(levels.byte(3)), off = static_cast<s8>(levels.byte(9));
    if (levels.byte(8) && degrees >= off && before < off)
        tell(1, 2);
    else if (levels.byte(0) && degrees >= high && before < high)
        tell(1, 0);
    else if (levels.byte(2) && degrees <= low && before > low)
        tell(0, 1);
}

void Firmware::reportRecalibration() { report(kThermal, Block{0, static_cast<u8>(temperature), 3}); }

void Firmware::reportThroughputBurst(u8 state) { report(kBurst, Block{state}); }

void Firmware::radar(u8 detector) { report(kRadar, Block{detector}); }

// Returns which running radar detectors and which bands cover the channel. Detector 0 listens on band 0. Detector 1
// listens on band 1, on the channel of the second receive path, and on the upper 80 MHz of band 0 if this band has 160
// or 80 + 80 MHz.
Firmware::ChannelListeners Firmware::listenersOn(u8 channel) const
{
    constexpr u8 WIDTH_80 = 2, WIDTH_160 = 3;
    const auto covers = [channel](u8 centre, u8 width) {
        const int half = width == 1 ? 2 : width == WIDTH_80 ? 6 : width == WIDTH_160 ? 14 : 0;
        return centre && std::abs(channel - centre) <= half;
    };
    const Band &main = chip.state.bands[0], &second = chip.state.bands[1];
    ChannelListeners ears{};
    auto &hears = ears.detectors;
    // true: two segments of 80 MHz. If they are adjacent, the host reports the width as 160 MHz
    const bool is_split = main.central_channel2 != 0;
    if (main.bandwidth == WIDTH_160 && !is_split) {
        hears[channel > main.central_channel] = covers(main.central_channel, WIDTH_160);
    } else if (is_split) {
        const auto [lower, upper] = std::minmax(main.central_channel, main.central_channel2);
        hears[0] = covers(lower, WIDTH_80);
        hears[1] = covers(upper, WIDTH_80);
    } else {
        hears[0] = covers(main.central_channel, main.bandwidth);
    }
    ears.bands = {hears[0] || (main.bandwidth >= WIDTH_160 && hears[1]),
                  covers(second.central_channel, second.bandwidth)};
    hears[1] = hears[1] || ears.bands[1] || covers(asked.background.centre, asked.background.width);
    for (u8 detector = 0; detector < 2; detector++)
        hears[detector] = hears[detector] && asked.detectors[detector];
    return ears;
}

bool Firmware::hasDetectorOn(u8 channel) const
{
    const ChannelListeners ears = listenersOn(channel);
    const bool is_on = chip.state.bands[asked.dual_band].on; // the radio for 5 GHz
    return is_on && (ears.detectors[0] || ears.detectors[1]);
}

void Firmware::detectRadar(u8 channel)
{
    const ChannelListeners ears = listenersOn(channel);
    for (u8 detector = 0; detector < 2; detector++)
        if (ears.detectors[detector]) {
            for (u8 band = 0; band < 2; band++)
                asked.bands[band].silenced_by_radar |= ears.bands[band];
            radar(detector);
        }
}

void Firmware::reportCacEnd(u8 detector) { report(kCacEnd, Block{detector}); }

void Firmware::suggestBlockAckIfDue(u8 station, u8 tid)
{
    if (!asked.suggests_block_ack || station >= asked.stations.size() || tid > 7)
        return;
    Asked::Peer &peer = asked.stations[station];
    if (peer.sent_ba[tid] || chip.now() < peer.next_block_ack_suggestion[tid])
        return;
    peer.next_block_ack_suggestion[tid] = chip.now() + asked.block_ack_suggestion_interval_us;
    report(kBlockAckSuggestion, Block{station, tid}, Core::CR4);
}

void Firmware::reportPowerTable(std::span<const u8> bands) { report(kPower, unsetBytes(4).byte(0, 1).append(bands)); }

void Firmware::reportQam256Support(u8 station, bool supported) { report(kQam256, Block{station, supported}); }

} // namespace chip
