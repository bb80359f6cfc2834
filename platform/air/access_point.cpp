#include "platform/air/access_point.h"

#include <utility>

namespace air {

namespace {

constexpr u8 SSID = 0, RATES = 1, CHANNEL = 3;
constexpr std::size_t HEADER = 24, FIXED = 12; // FIXED: length of timestamp, beacon interval and capabilities
constexpr u64 ANSWER_US = 300;

} // namespace

Bytes makeBeacon(const Address &own, const std::string &ssid, u8 channel, std::span<const u8> more)
{
    Bytes frame = {BEACON, 0, 0, 0};
    add(frame, BROADCAST_ADDRESS);
    add(frame, own);
    add(frame, own);
    frame.resize(HEADER + 8);
    add(frame, std::array<u8, 4>{100, 0, 0x21, 0x04});
    addElement(frame, SSID, {reinterpret_cast<const u8 *>(ssid.data()), ssid.size()});
    addElement(frame, RATES, std::array<u8, 8>{0x8C, 0x12, 0x98, 0x24, 0xB0, 0x48, 0x60, 0x6C});
    addElement(frame, CHANNEL, {&channel, 1});
    add(frame, more);
    return frame;
}

AccessPoint::AccessPoint(Medium &its_medium, u8 on, Bytes its_beacon, u32 period, s8 strength)
    : channel(on), beacon(std::move(its_beacon)), period_ms(period), dbm(strength), medium(its_medium)
{
    medium.join(*this);
    medium.scheduleAction(this, 1000 * period_ms, [this] { sendDueBeacon(); });
}

AccessPoint::~AccessPoint() { medium.leave(*this); }

void AccessPoint::sendDueBeacon()
{
    beforeBeacon();
    sendBeaconOrProbeResponse(BEACON, BROADCAST_ADDRESS);
    medium.scheduleAction(this, 1000 * period_ms, [this] { sendDueBeacon(); });
}

void AccessPoint::sendBeaconOrProbeResponse(u8 kind, const Address &to)
{
    if (beacon.size() < HEADER + FIXED || silent)
        return;
    Frame frame{.bytes = beacon, .channel = channel, .dbm = {dbm, dbm, dbm, dbm}};
    frame.bytes[0] = kind;
    std::copy_n(to.begin(), 6, frame.bytes.begin() + 4);
    frame.bytes[22] = u8(sequence << 4), frame.bytes[23] = u8(sequence >> 4);
    sequence = (sequence + 1) & 0xFFF;
    for (u32 i = 0; i < 8; i++)
        frame.bytes[HEADER + i] = u8(kern::now_us() >> 8 * i);
    constexpr std::size_t ssid_at = HEADER + FIXED;
    if (kind == BEACON && is_hidden && frame.bytes[ssid_at] == SSID) {
        const auto text = frame.bytes.begin() + ssid_at + 2;
        frame.bytes.erase(text, text + std::exchange(frame.bytes[ssid_at + 1], u8{0}));
    }
    medium.send(*this, std::move(frame));
}

void AccessPoint::receiveFrame(const Frame &frame)
{
    if (frame.kind() != PROBE_REQUEST || frame.bytes.size() < HEADER)
        return;
    const auto wanted = element(frame.body(), SSID);
    const auto own = element(std::span(beacon).subspan(std::min(beacon.size(), HEADER + FIXED)), SSID);
    if (wanted.empty() ? is_hidden : !std::equal(wanted.begin(), wanted.end(), own.begin(), own.end()))
        return;
    asked++;
    medium.scheduleAction(this, ANSWER_US,
                          [this, to = frame.address(2)] { sendBeaconOrProbeResponse(PROBE_RESPONSE, to); });
}

} // namespace air
