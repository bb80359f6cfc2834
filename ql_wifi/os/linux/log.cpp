#include "ql_wifi/os/linux/log.h"

#include "platform/kernel/sched.h"

#include <cstring>

u32 DebugLevel = LOG_ERROR;
u32 DebugCategory = 0xC0077DFF;

static constexpr u32 kAll = 0xFFFFFFFF;
u32 DebugSubCategory[32] = {kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll,
                            kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll,
                            kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll};

void log_piece(u32 category, u32 level, const char *text, std::span<const kern::Arg> args)
{
    kern::log_write(category, int(level), text, args);
}

// --- limit for repeated lines ----------------------------------------------------------------------------------------
// The list of filters needs no lock. An interrupt or tasklet may add filters while a thread changes the list, but
// removes them before the thread continues.
RepeatedLineFilter *RepeatedLineFilter::all;

RepeatedLineFilter::RepeatedLineFilter(bool wanted) : thread(wanted ? kern::current() : nullptr), outer(all)
{
    all = this;
}

RepeatedLineFilter::~RepeatedLineFilter()
{
    RepeatedLineFilter **at = &all;
    while (*at != this)
        at = &(*at)->outer;
    *at = outer;
}

bool RepeatedLineFilter::ratelimit_line(const char *text)
{
    constexpr u32 most = 10, second = 100; // at most 10 lines with the same text are printed in 100 ticks
    struct PrintedText {
        const char *text;
        u32 since, times;
    };
    static PrintedText said[32];
    const RepeatedLineFilter *own = all;
    while (own && own->thread != kern::current())
        own = own->outer;
    if (!own || DebugLevel > LOG_ERROR)
        return true;

    const u32 now = kern::jiffies();
    PrintedText *place = &said[0];
    for (PrintedText &known : said) {
        if (known.text == text) {
            place = &known;
            break;
        }
        if (now - known.since > now - place->since)
            place = &known;
    }
    if (place->text != text || now - place->since >= second)
        *place = {text, now, 0};
    return place->times++ < most;
}

// --- printing --------------------------------------------------------------------------------------------------------
void log_line(u32 category, u32 level, const char *text, std::span<const kern::Arg> args)
{
    if (!RepeatedLineFilter::ratelimit_line(text))
        return;
    log_piece(category, level, text, args);
    const std::size_t len = std::strlen(text);
    if (len == 0 || text[len - 1] != '\n')
        log_piece(category, level, "\n", {});
}

void log_failed_assertion(const char *file, int line, const char *expression)
{
    // Limits the number of printed stacks: printing a stack takes long, and a device may cause the same failure again
    // and again.
    const RepeatedLineFilter log_limit;
    if (!RepeatedLineFilter::ratelimit_line(expression))
        return;
    // The path begins at ql_wifi/, so that the text doesn't depend on the build folder.
    const char *place = std::strstr(file, "ql_wifi/");
    LOG(LOG_ANY, LOG_WARN, "%s:%d assert %s failed\n", place ? place : file, line, expression);
    kern::dump_stack();
}

void hex_dump(const char *title, const void *data, u32 len)
{
    if (!log_wanted(LOG_OS, LOG_TRACE))
        return;

    const u8 *bytes = static_cast<const u8 *>(data);
    LOG(LOG_OS, LOG_TRACE, "%s: %p, len = %d\n", title, data, len);
    for (u32 i = 0; i < len; i++) {
        if (i % 16 == 0)
            LOG_PIECE(LOG_OS, LOG_TRACE, "0x%04x : ", i);
        LOG_PIECE(LOG_OS, LOG_TRACE, "%02x ", bytes[i]);
        if (i % 16 == 15)
            LOG_PIECE(LOG_OS, LOG_TRACE, "\n");
    }
    LOG_PIECE(LOG_OS, LOG_TRACE, "\n");
}
