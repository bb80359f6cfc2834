#include "platform/air/data_reassembler.h"

#include "platform/air/cipher.h"

#include <utility>

namespace air {

static u8 tidOrNone(const Frame &frame)
{
    constexpr u8 none = 16;
    return frame.qos() && frame.bytes.size() > 24 ? frame.bytes[24] & 0xF : none;
}

// Removes the TKIP MIC from the reassembled MSDU. True: the MIC was right.
bool DataReassembler::checkAndRemoveTkipMic(const Frame &last, const Key &own)
{
    Bytes &body = parts.body;
    const std::size_t length = std::max(body.size(), TKIP_MIC_LENGTH) - TKIP_MIC_LENGTH;
    const Bytes proof(body.begin() + std::ptrdiff_t(length), body.end());
    body.resize(length);
    const std::size_t at = last.flags() & FROM_DS ? TKIP_MIC_KEY_FROM_AP : TKIP_MIC_KEY_FROM_STATION;
    if (own.bytes.size() < at + 8)
        return false;
    const auto key = std::span(own.bytes).subspan(at, 8);
    return proof == computeTkipMic(key, parts.to, parts.from, last.qos() ? tidOrNone(last) : u8{0}, body);
}

void DataReassembler::deliverMsdus(const Frame &frame, const Key &own, Counted &counted, const Deliver &deliver)
{
    if (!frame.carriesData())
        return;
    const u8 tid = tidOrNone(frame);
    if (frame.flags() & RETRY && newest.contains(tid) && newest[tid] == frame.sequenceControl() &&
        !frame.isGroupFrame()) {
        counted.repeated++;
        return;
    }
    if (!frame.isGroupFrame())
        newest[tid] = frame.sequenceControl();

    const bool down = frame.flags() & FROM_DS;
    const Address to = frame.address(down ? 1 : 3), from = frame.address(down ? 3 : 2);
    const auto body = frame.body();
    const u8 part = frame.sequenceControl() & 0xF;
    if (part || frame.flags() & MORE_FRAGMENTS) {
        counted.fragments++;
        const u16 number = frame.sequenceControl() >> 4;
        if (part == 0)
            parts = {.number = number, .to = to, .from = from};
        if (part != parts.next || number != parts.number)
            return;
        parts.next++;
        add(parts.body, body);
        if (frame.flags() & MORE_FRAGMENTS)
            return;
        if (own.cipher == Cipher::Tkip && !checkAndRemoveTkipMic(frame, own)) {
            counted.unreadable++;
            return;
        }
        return deliver(parts.to, parts.from, std::exchange(parts.body, {}));
    }
    if (!(frame.qos() && frame.bytes.size() > 24 && frame.bytes[24] & QOS_AMSDU_PRESENT))
        return deliver(to, from, body);
    for (auto rest = body; rest.size() >= 14;) {
        const std::size_t length = getNet16(rest, 12), whole = std::min(14 + length, rest.size());
        Address part_to, part_from;
        std::copy_n(rest.begin(), 6, part_to.begin());
        std::copy_n(rest.begin() + 6, 6, part_from.begin());
        deliver(part_to, part_from, rest.subspan(14, whole - 14));
        rest = rest.subspan(std::min((whole + 3) / 4 * 4, rest.size()));
    }
}

Bytes buildAmsdu(const std::vector<Bytes> &frames)
{
    Bytes all;
    for (const Bytes &frame : frames) {
        all.resize((all.size() + 3) / 4 * 4);
        const Bytes body = toSnapBody(frame);
        add(all, std::span(frame).first(12));
        addNet16(all, u32(body.size()));
        add(all, body);
    }
    return all;
}

} // namespace air
