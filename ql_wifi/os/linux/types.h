// Basic types for all code of the driver: integers in a fixed byte order, status codes, and kernel objects under the
// driver's names.
#pragma once

#include "platform/kernel/netdev.h"
#include "platform/kernel/objects.h"
#include "platform/kernel/packet.h"
#include "platform/kernel/types.h"

#include <array>
#include <bit>
#include <span>
#include <type_traits>

// The type of a function's result says what the result means:
// - bool: yes or no, or whether the function succeeded
// - Status: STATUS_OK, or the reason of a failure
// - int: 0 or a negative error number of the kernel (-T_*), or a number

// Values of flags and arguments of type u8.
constexpr int TRUE = 1;
constexpr int FALSE = 0;

// Result of functions that can fail, for example of allocations and of firmware commands. All values except STATUS_OK
// are failures. If the firmware refuses a command, its own status is the result. The compiler reports callers that drop
// a Status.
// clang-format off
enum [[nodiscard]] Status : int {
    STATUS_OK = 0,
    STATUS_FAIL = 1,
    STATUS_NO_RESOURCE = 3, // no memory
    STATUS_INVALID = -1,    // the arguments are invalid, or name a record that doesn't exist
};
// clang-format on

// Returns the first error of two steps: "status" if it is an error, and otherwise "next". Used where the second step
// runs even if the first step has failed.
constexpr Status first_failure(Status status, Status next) { return status != STATUS_OK ? status : next; }

// Marks a result that the caller ignores on purpose. A comment at the call or above the calling function says why a
// failure does no harm.
template <class Answer>
constexpr void ignore_failure(const Answer &)
{
}

// These functions divide 64-bit numbers and count bits. For the operators / and % and for std::popcount(), the compiler
// of a 32-bit board would call its own library, which no kernel has.
using kern::div64_u64;
using kern::hweight32;

constexpr u32 ADDR_LEN = 6;

using NDIS_PACKET = kern::Packet;
using kern::Completion;
using kern::NetDevice;
using kern::Semaphore;
using kern::SpinLock; // taken with BhLock or IrqLock (lock.h)
using kern::Tasklet;
using kern::WaitQueue;

// Little-endian integers, as the chip, the firmware and 802.11 frames contain them. They consist of bytes, so their
// alignment is 1: a struct of them has no hidden padding, and may begin at any address.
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

// Big-endian integers (network byte order). Like LittleEndian, they may begin at any address.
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
