// The host of the chip model, for tests without the driver: plain memory, and DMA rings that the tests fill and read.
#pragma once

#include "platform/chip/chip.h"
#include "platform/chip/data_path.h"
#include "platform/kernel/world.h"

#include <cstring>

struct Host : kern::Bus {
    // START: bus address of the memory. SLOT: bytes of the buffer that belongs to each ring slot.
    static constexpr u32 START = 0x10000000, SLOT = 2048;
    static constexpr u32 RING[6] = {0x4300, 0x4310, 0x4320, 0x4330, 0x4400, 0x4410};
    static constexpr u32 COUNT[6] = {1024, 1024, 128, 128, 512, 512};
    static constexpr u32 RX0 = 4, RX1 = 5;

    kern::Kernel kernel;
    chip::Chip chip;
    std::vector<u8> memory = std::vector<u8>(0x1000000);
    u32 mapped = 0x1000000; // the chip can access this number of bytes, from START on
    bool line = false;
    u32 next[6]{}; // for each ring, the next slot to fill (TX) or to read (RX)

    explicit Host(chip::Options options = {}) : chip(options)
    {
        chip.settings.violations_are_fatal = false;
        chip.plugged(*this);
        setUpRings();
    }
    ~Host() { chip.violations.clear(); } // the tests break rules on purpose, and check the violations themselves

    bool read(u32 bus, std::span<u8> out) override
    {
        if (bus < START || bus - START + out.size() > mapped)
            return false;
        std::memcpy(out.data(), &memory[bus - START], out.size());
        return true;
    }
    bool write(u32 bus, std::span<const u8> in) override
    {
        if (bus < START || bus - START + in.size() > mapped)
            return false;
        std::memcpy(&memory[bus - START], in.data(), in.size());
        return true;
    }
    void interrupt(bool raised) override { line = raised; }

    static u32 ringAt(u32 r) { return START + 0x10000 * r; }
    static u32 bufferAt(u32 r, u32 slot) { return START + 0x100000 + 0x200000 * r + SLOT * slot; }
    static u32 frameAt(u32 token) { return START + 0xE00000 + 0x1000 * (token % 256); }
    u32 &at(u32 bus) { return *reinterpret_cast<u32 *>(&memory[bus - START]); }

    void setUpRings()
    {
        chip.write(0x4208, 0);
        chip.write(0x420C, 0xFFFFFFFF);
        for (u32 r = 0; r < 6; r++) {
            next[r] = 0;
            for (u32 slot = 0; slot < COUNT[r]; slot++) {
                at(ringAt(r) + 16 * slot) = bufferAt(r, slot);
                at(ringAt(r) + 16 * slot + 4) = r < RX0 ? 1u << 31 : (r == RX0 ? 1900u : 1700u) << 16;
            }
            chip.write(RING[r], ringAt(r));
            chip.write(RING[r] + 4, COUNT[r]);
            chip.write(RING[r] + 8, r < RX0 ? 0 : 511);
        }
        chip.write(0x4208, 5);
    }

    // The buffer of a slot in a TX ring: the descriptor (TXD), and the TXP, which contains the token and the address of
    // the frame. fillTxSlot() writes the frame to frameAt().
    struct Slot {
        u32 txd[8]{};
        u8 txp[44]{};
    };
    static Slot makeTxSlot(std::span<const u8> frame, u16 token, u32 header_length = 0)
    {
        Slot slot;
        slot.txd[0] = 32 + u32(frame.size());
        slot.txd[1] = 1u << 15 | (header_length ? 2u << 13 | header_length / 2 << 8 : 0);
        slot.txp[0] = header_length ? 1 : 0;
        slot.txp[2] = u8(token), slot.txp[3] = u8(token >> 8);
        slot.txp[5] = 0xFF;
        slot.txp[7] = 1;
        const u32 pointer = frameAt(token);
        std::memcpy(slot.txp + 8, &pointer, 4);
        slot.txp[32] = u8(frame.size()), slot.txp[33] = u8(frame.size() >> 8);
        return slot;
    }
    void fillTxSlot(u32 ring, const Slot &slot, std::span<const u8> frame, u16 token)
    {
        std::memcpy(&memory[frameAt(token) - START], frame.data(), frame.size());
        const u32 descriptor = ringAt(ring) + 16 * next[ring];
        std::memcpy(&memory[bufferAt(ring, next[ring]) - START], &slot, sizeof slot);
        const u32 second = u32(std::min<std::size_t>(frame.size(), 72));
        at(descriptor + 8) = frameAt(token);
        at(descriptor + 4) = sizeof slot << 16 | second | 1u << 14;
        next[ring] = (next[ring] + 1) % COUNT[ring];
    }
    void queueTxFrame(u32 ring, std::span<const u8> frame, u16 token, u32 header_length = 0)
    {
        fillTxSlot(ring, makeTxSlot(frame, token, header_length), frame, token);
    }
    void startTxRing(u32 ring) { chip.write(RING[ring] + 8, next[ring]); }

    // Returns what the chip has written to an RX ring, and gives the slots back to the chip. Data that fills several
    // slots is joined.
    std::vector<std::vector<u8>> takeReceivedBuffers(u32 ring = RX0)
    {
        std::vector<std::vector<u8>> all;
        bool whole = true;
        for (u32 d; (d = ringAt(ring) + 16 * next[ring]), at(d + 4) >> 31;) {
            if (whole)
                all.emplace_back();
            const u8 *bytes = &memory[at(d) - START];
            all.back().insert(all.back().end(), bytes, bytes + (at(d + 4) >> 16 & 0x3FFF));
            whole = at(d + 4) >> 30 & 1;
            at(d + 4) = (ring == RX0 ? 1900u : 1700u) << 16;
            chip.write(RING[ring] + 8, next[ring]);
            next[ring] = (next[ring] + 1) % COUNT[ring];
        }
        return all;
    }
};

inline u32 word(const std::vector<u8> &bytes, u32 number)
{
    return bytes[4 * number] | bytes[4 * number + 1] << 8 | bytes[4 * number + 2] << 16 |
           u32(bytes[4 * number + 3]) << 24;
}

// A received frame, divided into the groups of its RX descriptor and the 802.11 or 802.3 frame.
struct Received {
    u32 groups, pad;
    std::vector<u8> header, vector, frame; // "header" and "vector" are empty if the RX descriptor does not contain them
    explicit Received(const std::vector<u8> &b) : groups(word(b, 0) >> 25 & 0xF), pad(word(b, 1) >> 22 & 1)
    {
        auto at = b.begin() + 16;
        const auto group = [&](u32 bit, u32 length) {
            const auto begin = at;
            at += groups & bit ? length : 0;
            return std::vector<u8>(begin, at);
        };
        header = group(8, 16);
        group(1, 16), group(2, 8);
        vector = group(4, 24);
        frame = {at + 2 * pad, b.end()};
    }
};

inline std::vector<u8> makeTestFrame(std::size_t length, u8 seed = 1)
{
    std::vector<u8> frame(length);
    for (std::size_t i = 0; i < length; i++)
        frame[i] = u8(2 + i * 7 + seed);
    frame[0] = 0x02;
    frame[12] = 0x08, frame[13] = 0x06;
    return frame;
}
