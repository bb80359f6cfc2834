// The kernel log, text formatting, conversion of text to numbers, and random numbers.
#pragma once

#include "platform/kernel/types.h"

#include <cstdarg>
#include <span>
#include <type_traits>

namespace kern {

// An argument for format(). It contains the type and size of the value, so that a format string that was written for
// another word size (%ld, %x) works unchanged.
struct Arg {
    enum Kind : u8 { Signed, Unsigned, Text, Pointer } kind;
    u8 bytes; // size of the value as it was passed
    union {
        s64 s;
        u64 u;
        const char *text;
        const void *pointer;
    };
    template <class T>
    requires std::is_integral_v<T>
    constexpr Arg(T value) : kind(std::is_signed_v<T> ? Signed : Unsigned), bytes(sizeof(T)), u(0)
    {
        if constexpr (std::is_signed_v<T>)
            s = value;
        else
            u = value;
    }
    template <class T>
    requires std::is_enum_v<T>
    constexpr Arg(T value) : Arg(static_cast<std::underlying_type_t<T>>(value)) {}
    constexpr Arg(const char *value) : kind(Text), bytes(sizeof value), text(value) {}
    constexpr Arg(char *value) : kind(Text), bytes(sizeof value), text(value) {}
    constexpr Arg(std::nullptr_t) : kind(Pointer), bytes(sizeof(void *)), pointer(nullptr) {}
    template <class T>
    Arg(T *value) : kind(Pointer), bytes(sizeof value)
    {
        if constexpr (std::is_function_v<T>)
            pointer = reinterpret_cast<const void *>(value);
        else
            pointer = const_cast<const void *>(static_cast<const volatile void *>(value));
    }
};

// Formats a text as printf() does. Supports %d %i %u %x %X %o %c %s %p %pS %pM %%, with flags, width (also *) and
// precision. The length modifiers l, h and z are skipped, because each argument contains its own size. %pM shows a MAC
// address as 00:0c:43:ab:cd:ef, %pMU as 00:0C:43:AB:CD:EF, %pMD as 00-0C-43-AB-CD-EF. %x of a negative number shows as
// many digits as its type has. The result is cut to fit into "out", and is always terminated. Returns the length of the
// whole text.
std::size_t format(std::span<char> out, const char *text, std::span<const Arg>);

// Adds a piece of text to the kernel log. One line may be built from several calls. The line then has the category and
// level of its first piece.
void log_write(u32 category, int level, const char *text, std::span<const Arg>);
void dump_stack();

// Parse a number as the Linux kernel's functions of the same name do. They stop at the first character that is no
// digit, and wrap at 32 bits. A leading blank or "+" is not accepted, and a "-" only by simple_strtol(). Base 0 accepts
// the prefixes 0x and 0, and base 16 accepts 0x.
s32 simple_strtol(const char *, char **end, u32 base);
u32 simple_strtoul(const char *, char **end, u32 base);

// returns bytes of a cryptographically strong generator. The same Options::seed gives the same bytes, except seed 0
void random_bytes(std::span<u8>);
u32 prandom_u32();

} // namespace kern
