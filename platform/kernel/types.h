// Integer types, division of 64-bit numbers, counting of bits, and the error codes and open flags of the target
// platform.
#pragma once

#include <cstddef>
#include <cstdint>

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using s8 = std::int8_t;
using s16 = std::int16_t;
using s32 = std::int32_t;
using s64 = std::int64_t;
using uptr = std::uintptr_t;

namespace kern {
u64 div64_u64(u64 dividend, u64 divisor);
u32 hweight32(u32); // returns the number of bits that are set
} // namespace kern

// Error numbers of the target platform, the router board. The plain names, such as EPERM, are macros of the host
// machine, which has other values for some of them.
constexpr int T_EPERM = 1;
constexpr int T_ENOENT = 2;
constexpr int T_EINTR = 4;
constexpr int T_EIO = 5;
constexpr int T_E2BIG = 7;
constexpr int T_EAGAIN = 11;
constexpr int T_ENOMEM = 12;
constexpr int T_EACCES = 13;
constexpr int T_EFAULT = 14;
constexpr int T_EBUSY = 16;
constexpr int T_EEXIST = 17;
constexpr int T_ENODEV = 19;
constexpr int T_EISDIR = 21;
constexpr int T_EINVAL = 22;
constexpr int T_ENOSPC = 28;
constexpr int T_EROFS = 30;
constexpr int T_ENAMETOOLONG = 78;
constexpr int T_ELOOP = 90;
constexpr int T_EOPNOTSUPP = 122;
constexpr int T_ENETDOWN = 127;
constexpr int T_ENOTCONN = 134;

// Flags of file_open(), with the values of the target platform, the router board.
constexpr u32 T_O_RDONLY = 0x0;
constexpr u32 T_O_WRONLY = 0x1;
constexpr u32 T_O_RDWR = 0x2;
constexpr u32 T_O_NONBLOCK = 0x80;
constexpr u32 T_O_CREAT = 0x100;
constexpr u32 T_O_TRUNC = 0x200;
constexpr u32 T_O_SYNC = 0x4010;
constexpr u32 T_O_NOFOLLOW = 0x20000;
