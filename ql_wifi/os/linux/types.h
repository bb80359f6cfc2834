// The kernel's plain halves under the driver's names: all that a record needs of the OS.
#pragma once

#include "platform/kernel/netdev.h"
#include "platform/kernel/objects.h"
#include "platform/kernel/packet.h"
#include "platform/kernel/types.h"

#include <array>
#include <bit>
#include <span>
#include <type_traits>

// Answers of command handlers and of the bring-up's functions.
constexpr int TRUE = 1;
constexpr int FALSE = 0;

// Statuses of the OS layer, the allocations and the firmware channel.
constexpr int STATUS_OK = 0;
constexpr int STATUS_FAIL = 1;
constexpr int STATUS_NO_RESOURCE = 3;

// Says that a refusal changes nothing here; a comment beside it says why.
template <class Answer>
constexpr void ignore_failure(const Answer &)
{
}

constexpr u32 ADDR_LEN = 6;

using NDIS_PACKET = kern::Packet;
using kern::Completion;
using kern::NetDevice;
using kern::Semaphore;
using kern::SpinLock; // in records a comment names what the lock keeps out: interrupts, or bottom halves
using kern::Tasklet;
using kern::WaitQueue;

// Little-endian integers as the chip, the firmware and the air have them. Made of bytes: alignment 1, so a
// plain struct of them has no hidden padding and may lie anywhere.
template <class T>
struct LittleEndian {
    u8 byte[sizeof(T)];

    LittleEndian() = default;
    constexpr LittleEndian(T value) : LittleEndian(std::bit_cast<LittleEndian>(value)) {}
    constexpr operator T() const { return std::bit_cast<T>(*this); }
};
static_assert(std::endian::native == std::endian::little, "the board and its hosts are");
using le16 = LittleEndian<u16>;
using le32 = LittleEndian<u32>;
using le64 = LittleEndian<u64>;

// The same for integers in network order.
template <class T>
struct BigEndian {
    u8 byte[sizeof(T)];

    BigEndian() = default;
    constexpr BigEndian(T value) : byte{}
    {
        for (u32 i = 0; i < sizeof(T); i++)
            byte[i] = u8(value >> 8 * (sizeof(T) - 1 - i));
    }
    constexpr operator T() const
    {
        T value = 0;
        for (const u8 b : byte)
            value = T(value << 8 | b);
        return value;
    }
};
using be16 = BigEndian<u16>;
using be32 = BigEndian<u32>;
using be64 = BigEndian<u64>;

template <class P>
concept Wire = std::is_trivially_copyable_v<P> && alignof(P) == 1;
#define WIRE_SIZE(T, N) static_assert(Wire<T> && sizeof(T) == (N), #T " is not " #N " bytes")
