// The kernel log, text formatting, numbers and random bytes.
#pragma once

#include "platform/kernel/types.h"

#include <cstdarg>
#include <span>
#include <type_traits>

namespace kern {

// An argument that carries its own type, so that a text of another word size is used as it stands.
struct Arg {
    enum Kind : u8 { Signed, Unsigned, Text, Pointer } kind;
    u8 bytes; // of the value as it was passed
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

// %d %i %u %x %X %o %c %s %p %pS %pM %%, with flags, width (also *) and precision; l, h and z are skipped, the argument
// knows its size. %pM shows a MAC address as 00:0c:43:ab:cd:ef, %pMU as 00:0C:43:AB:CD:EF, %pMD as 00-0C-43-AB-CD-EF.
// %x of a negative number shows as many digits as its type has. Always terminated; returns the length of the whole
// text.
std::size_t format(std::span<char> out, const char *text, std::span<const Arg>);

// One raw stream: a line may be built from several calls. Category and level are kept with each piece.
void log_write(u32 category, int level, const char *text, std::span<const Arg>);
void dump_stack();

// As the kernel's simple parser: no leading blank or "+", one "-", stops at the first character that is no
// digit, wraps at 32 bits. Base 0 takes 0x and 0 prefixes.
s32 simple_strtol(const char *, char **end, u32 base);
u32 simple_strtoul(const char *, char **end, u32 base);

void random_bytes(std::span<u8>); // strong; tests seed it
u32 prandom_u32();

} // namespace kern
