// The driver's log. LOG() prints a line if DebugLevel, DebugCategory and DebugSubCategory select it, and evaluates its
// arguments only then. The private commands "Debug" and "DebugCat" change DebugLevel and DebugCategory.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/log.h"

enum : u32 { // log categories: bits of DebugCategory
    LOG_OS = 0x1,
    LOG_HW = 0x2,
    LOG_FW = 0x4,
    LOG_HIF = 0x8,
    LOG_INT = 0x10,
    LOG_BF = 0x20,
    LOG_SEC = 0x80,
    LOG_CLIENT = 0x100,
    LOG_TX = 0x200,
    LOG_RX = 0x400,
    LOG_CFG = 0x800,
    LOG_MGMT = 0x1000,
    LOG_TMR = 0x2000,
    LOG_PMF = 0x4000,
    LOG_PROTO = 0x8000,
    LOG_POWER = 0x10000,
    LOG_TOKEN = 0x80000,
    LOG_ANY = 0xFFFFFFFF, // lines with this category are printed if any category is on
};
// Log levels. Lines with LOG_OFF are printed at every DebugLevel.
enum : u32 { LOG_OFF = 0, LOG_ERROR = 1, LOG_WARN = 2, LOG_TRACE = 3, LOG_INFO = 4, LOG_LOUD = 6 };

extern u32 DebugLevel;
extern u32 DebugCategory;
// The index is the bit number of a log category. The value is a bitmap of the sub-categories whose lines are printed.
// With all bits set, lines without a sub-category are printed as well.
extern u32 DebugSubCategory[32];

inline bool log_wanted(u32 category, u32 level, u32 sub_category = 0)
{
    if (level > DebugLevel || !(category & DebugCategory))
        return false;
    if (category == LOG_ANY)
        return true;
    const u32 wanted = DebugSubCategory[__builtin_ctz(category)];
    return wanted == 0xFFFFFFFF || (wanted & sub_category);
}

// log_line adds a newline to a text without one. log_piece prints the text as it is, for lines that several calls put
// together.
void log_line(u32 category, u32 level, const char *text, std::span<const kern::Arg> = {});
void log_piece(u32 category, u32 level, const char *text, std::span<const kern::Arg> = {});

// While an object of this class exists, the thread that created it prints the same text at most ten times a second. The
// driver creates an object for each received frame, because any device can send frames without end, and for each failed
// assertion. If DebugLevel is above LOG_ERROR, there is no limit.
class RepeatedLineFilter {
  public:
    explicit RepeatedLineFilter(bool wanted = true);
    ~RepeatedLineFilter();
    RepeatedLineFilter(const RepeatedLineFilter &) = delete;

    static bool ratelimit_line(const char *text); // returns false if the text has reached the limit for this second

  private:
    const void *thread; // the thread whose log is limited, or null for no limit
    RepeatedLineFilter *outer;
    // The newest filter of all threads. Its field `outer` points to the next older filter.
    static RepeatedLineFilter *all;
};

// Prints a line. The function is never inlined, so that a line which is not printed costs its caller only the test of
// log_wanted().
template <auto Write, class... Args>
[[gnu::noinline, gnu::cold]] void log_args(u32 category, u32 level, const char *text, Args... args)
{
    if constexpr (sizeof...(args) == 0) {
        Write(category, level, text, {});
    } else {
        const kern::Arg list[] = {kern::Arg(args)...};
        Write(category, level, text, std::span<const kern::Arg>(list));
    }
}

#define LOG(category, level, ...)                                                                                      \
    do {                                                                                                               \
        if (log_wanted(category, level))                                                                               \
            log_args<log_line>(category, level, __VA_ARGS__);                                                          \
    } while (0)
#define LOG_SUB(category, sub_category, level, ...)                                                                    \
    do {                                                                                                               \
        if (log_wanted(category, level, sub_category))                                                                 \
            log_args<log_line>(category, level, __VA_ARGS__);                                                          \
    } while (0)
#define LOG_PIECE(category, level, ...)                                                                                \
    do {                                                                                                               \
        if (log_wanted(category, level))                                                                               \
            log_args<log_piece>(category, level, __VA_ARGS__);                                                         \
    } while (0)

// Handles a failed ASSERT: dumps the stack and, at DebugLevel LOG_WARN and above, logs file, line and expression. The
// driver then continues, so the code after an ASSERT has to cope with the failure.
void log_failed_assertion(const char *file, int line, const char *expression);
#define ASSERT(expression) ((expression) ? (void)0 : log_failed_assertion(__FILE__, __LINE__, #expression))
#define ASSERT_TEXT(expression, text) ((expression) ? (void)0 : log_failed_assertion(__FILE__, __LINE__, text))

using kern::dump_stack;
void hex_dump(const char *title, const void *data, u32 len); // prints only at DebugLevel LOG_TRACE and above
