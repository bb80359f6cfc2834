#include "platform/air/capture.h"

#include "platform/air/medium.h"

#include <cerrno>
#include <system_error>

namespace air {

namespace {

constexpr u32 MAGIC = 0xA1B2C3D4, MOST = 0x40000, RADIOTAP = 127;
enum Mode : u8 { CCK, OFDM, HT, GREENFIELD, VHT };
enum Field : u32 {
    FLAGS = 1 << 1,
    RATE = 1 << 2,
    CHANNEL = 1 << 3,
    SIGNAL = 1 << 5,
    MCS = 1 << 19,
    VHT_RATE = 1 << 21
};

void add32(Bytes &to, u32 value)
{
    add16(to, value);
    add16(to, value >> 16);
}

u32 channelFrequency(u8 channel)
{
    return channel < 14 ? 2407u + 5 * channel : channel == 14 ? 2484 : (channel < 184 ? 5000u : 4000u) + 5 * channel;
}

// Returns the CCK or OFDM rate in units of 500 kbit/s.
u8 legacyRate(const Rate &rate)
{
    constexpr u8 cck[4] = {2, 4, 11, 22}, ofdm[8] = {12, 18, 24, 36, 48, 72, 96, 108};
    return rate.mode == CCK ? cck[rate.mcs & 3] : ofdm[rate.mcs & 7];
}

// Returns the radiotap header of a frame. Each of its fields must begin at a multiple of the field's size.
Bytes buildRadiotapHeader(const Frame &frame)
{
    const Rate &rate = frame.rate;
    const bool high = frame.channel > 14, legacy = rate.mode <= OFDM, vht = rate.mode == VHT;
    const u8 streams = std::max<u8>(rate.streams >> rate.stbc, 1); // with STBC, rate.streams counts each stream twice

    Bytes head(4);
    add32(head, FLAGS | CHANNEL | SIGNAL | (legacy ? RATE : vht ? VHT_RATE : MCS));
    head.push_back(frame.broken ? 0x40 : 0);
    head.push_back(legacy ? legacyRate(rate) : u8{0}); // without a RATE field, this byte is padding
    add16(head, channelFrequency(frame.channel));
    add16(head, (high ? 0x100 : 0x80) | (rate.mode == CCK ? 0x20 : 0x40));
    head.push_back(u8(*std::max_element(frame.dbm.begin(), frame.dbm.end())));
    if (vht) {
        constexpr u8 widths[4] = {0, 1, 4, 11};
        head.push_back(0);
        add16(head, 0x45); // known fields: STBC, guard interval and bandwidth
        add(head, std::array<u8, 10>{u8(rate.stbc | rate.short_gi << 2), widths[rate.bandwidth & 3],
                                     u8(rate.mcs << 4 | streams), 0, 0, 0, rate.ldpc});
    } else if (!legacy) {
        add(head, std::array{u8{0x3F}, // the six fields in the next two bytes are known
                             u8((rate.bandwidth & 1) | rate.short_gi << 2 | (rate.mode == GREENFIELD) << 3 |
                                rate.ldpc << 4 | rate.stbc << 5),
                             u8(rate.mcs + 8 * (streams - 1))});
    }
    head[2] = u8(head.size());
    return head;
}

void writeBytes(std::ofstream &file, const Bytes &bytes)
{
    file.write(reinterpret_cast<const char *>(bytes.data()), std::streamsize(bytes.size()));
}

} // namespace

Capture::Capture(Medium &its_medium, const std::string &name)
    : medium(its_medium), file(name, std::ios::binary | std::ios::trunc)
{
    Bytes head;
    add32(head, MAGIC);
    add16(head, 2);
    add16(head, 4);
    for (const u32 value : {0u, 0u, MOST, RADIOTAP})
        add32(head, value);
    writeBytes(file, head);
    if (!file.flush())
        throw std::system_error(errno, std::generic_category(), name);
    medium.tap = [this](const Frame &frame) { writeFrame(frame); };
}

Capture::~Capture() { medium.tap = nullptr; }

// Writes a frame and flushes the file at once. A fault in the driver may end the program at the next frame, and the
// capture must then contain the frames before it.
void Capture::writeFrame(const Frame &frame)
{
    const u64 now = kern::now_us();
    Bytes packet = buildRadiotapHeader(frame);
    add(packet, encryptor.protectFrame(frame));
    Bytes record;
    for (const u64 value : {now / 1'000'000, now % 1'000'000, u64(packet.size()), u64(packet.size())})
        add32(record, u32(value));
    add(record, packet);
    writeBytes(file, record);
    file.flush();
}

} // namespace air
