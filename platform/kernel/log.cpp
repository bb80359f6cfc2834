#include "platform/kernel/log.h"
#include "platform/kernel/internal.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>

namespace kern {
namespace {

// Counts all characters and stores those that fit into the buffer, so that the caller learns the length of the whole
// text.
struct Output {
    std::span<char> to;
    std::size_t length = 0;

    void put(char c)
    {
        if (length + 1 < to.size())
            to[length] = c;
        length++;
    }
    void put(std::string_view text)
    {
        for (char c : text)
            put(c);
    }
    void fill(char c, int times)
    {
        for (; times > 0; times--)
            put(c);
    }
};

struct Directive {
    bool left, plus, space, prefix, zeros;
    int width;
    int precision; // -1: the directive has no precision
    char conversion;
    bool as_symbol; // true: the directive is %pS
    char address;   // MAC address format: 'M' for %pM, 'U' for %pMU, 'D' for %pMD; 0: no MAC address
};

struct Reader {
    const char *text;
    std::span<const Arg> args;

    const Arg *next_argument()
    {
        if (args.empty())
            return nullptr;
        const Arg *first = &args.front();
        args = args.subspan(1);
        return first;
    }

    int parse_width_or_precision();
    // Parses a directive behind its "%". Stops at an unknown conversion character, and leaves "conversion" 0.
    Directive parse_directive();
};

void put_padded(Output &out, const Directive &d, std::string_view text)
{
    const int room = d.width - int(text.size());
    if (!d.left)
        out.fill(' ', room);
    out.put(text);
    if (d.left)
        out.fill(' ', room);
}

void put_number(Output &out, const Directive &d, std::string_view sign, u64 value, u32 base, bool upper)
{
    char digits[24];
    char *const end = std::to_chars(digits, std::end(digits), value, int(base)).ptr;
    const int count = int(end - digits);
    if (upper)
        std::transform(digits, end, digits, [](char c) { return c >= 'a' ? char(c - 'a' + 'A') : c; });

    const int zeros = d.precision - count;
    const int room = d.width - int(sign.size()) - std::max(zeros, 0) - count;
    const bool zeros_for_room = d.zeros && !d.left && d.precision < 0;

    if (!d.left && !zeros_for_room)
        out.fill(' ', room);
    out.put(sign);
    out.fill('0', zeros_for_room ? room : zeros);
    out.put({digits, end});
    if (d.left)
        out.fill(' ', room);
}

u64 raw_value_of(const Arg &a)
{
    return a.kind == Arg::Text ? reinterpret_cast<uptr>(a.text) : a.kind == Arg::Pointer ? uptr(a.pointer) : a.u;
}

// Returns the value that %d shows. An unsigned 32-bit value is read as signed. A smaller unsigned value stays positive,
// because C passes it as an int.
s64 signed_value_of(const Arg &a)
{
    if (a.kind == Arg::Unsigned && a.bytes == 4)
        return s32(a.u);
    return s64(raw_value_of(a));
}

u64 truncate_to_size(u64 value, u32 bytes) { return bytes >= 8 ? value : value & ((u64(1) << (8 * bytes)) - 1); }

void put_text(Output &out, const Directive &d, const Arg &a)
{
    if (a.kind != Arg::Text)
        return put_number(out, d, "", raw_value_of(a), a.kind == Arg::Pointer ? 16 : 10, false);
    if (!a.text)
        return put_padded(out, d, "(null)");
    put_padded(out, d, {a.text, d.precision < 0 ? std::strlen(a.text) : strnlen(a.text, std::size_t(d.precision))});
}

void put_pointer(Output &out, Directive d, const Arg &a)
{
    const u64 bits = raw_value_of(a);
    if (d.as_symbol)
        return put_padded(out, d, detail::format_symbol(reinterpret_cast<const void *>(bits)));
    if (!bits)
        return put_padded(out, d, "(null)");
    if (d.address) {
        char text[18];
        const auto *a = reinterpret_cast<const u8 *>(bits);
        const char *form = d.address == 'U'   ? "%02X:%02X:%02X:%02X:%02X:%02X"
                           : d.address == 'D' ? "%02X-%02X-%02X-%02X-%02X-%02X"
                                              : "%02x:%02x:%02x:%02x:%02x:%02x";
        std::snprintf(text, sizeof text, form, a[0], a[1], a[2], a[3], a[4], a[5]);
        return put_padded(out, d, text);
    }
    d.precision = 2 * sizeof(void *);
    put_number(out, d, "", bits, 16, false);
}

void put_argument(Output &out, const Directive &d, const Arg &a)
{
    switch (d.conversion) {
    case 'd':
    case 'i': {
        const s64 value = signed_value_of(a);
        const char *sign = value < 0 ? "-" : d.plus ? "+" : d.space ? " " : "";
        return put_number(out, d, sign, value < 0 ? 0 - u64(value) : u64(value), 10, false);
    }
    case 'u':
        return put_number(out, d, "", truncate_to_size(raw_value_of(a), std::max<u32>(a.bytes, 4)), 10, false);
    case 'x':
        return put_number(out, d, d.prefix ? "0x" : "", truncate_to_size(raw_value_of(a), a.bytes), 16, false);
    case 'X':
        return put_number(out, d, d.prefix ? "0X" : "", truncate_to_size(raw_value_of(a), a.bytes), 16, true);
    case 'o':
        return put_number(out, d, d.prefix ? "0" : "", truncate_to_size(raw_value_of(a), a.bytes), 8, false);
    case 'c': {
        const char c = char(raw_value_of(a));
        return put_padded(out, d, {&c, 1});
    }
    case 's':
        return put_text(out, d, a);
    case 'p':
        return put_pointer(out, d, a);
    }
}

int Reader::parse_width_or_precision()
{
    if (*text == '*') {
        text++;
        const Arg *a = next_argument();
        return a ? int(signed_value_of(*a)) : 0;
    }
    int value = 0;
    for (; *text >= '0' && *text <= '9'; text++)
        value = value * 10 + (*text - '0');
    return value;
}

Directive Reader::parse_directive()
{
    Directive d{.precision = -1};
    for (; *text && std::strchr("-+ #0", *text); text++) {
        d.left |= *text == '-';
        d.plus |= *text == '+';
        d.space |= *text == ' ';
        d.prefix |= *text == '#';
        d.zeros |= *text == '0';
    }
    d.width = parse_width_or_precision();
    if (d.width < 0) {
        d.left = true;
        d.width = -d.width;
    }
    if (*text == '.') {
        text++;
        d.precision = parse_width_or_precision();
    }
    while (*text && std::strchr("lhz", *text))
        text++;

    if (*text && std::strchr("%diuxXocsp", *text))
        d.conversion = *text++;
    if (d.conversion == 'p') {
        d.as_symbol = *text == 'S';
        if (d.as_symbol)
            text++;
        else if (*text == 'M')
            d.address = *text++;
        if (d.address && (*text == 'U' || *text == 'D'))
            d.address = *text++;
    }
    return d;
}

} // namespace

std::size_t format(std::span<char> to, const char *text, std::span<const Arg> args)
{
    Output out{to};
    Reader in{text, args};

    while (*in.text) {
        if (*in.text != '%') {
            out.put(*in.text++);
            continue;
        }

        const char *start = in.text++;
        const Directive d = in.parse_directive();
        if (!d.conversion)
            out.put({start, in.text}); // unknown conversion: shown as written
        else if (d.conversion == '%')
            out.put('%');
        else if (const Arg *a = in.next_argument())
            put_argument(out, d, *a);
        else
            out.put("(missing)");
    }

    if (!to.empty())
        to[std::min(out.length, to.size() - 1)] = 0;
    return out.length;
}

// --- the log ----------------------------------------------------------------------------------------------

namespace {

constexpr std::size_t MAX_LOG_LINES = 200'000; // when the log has this number of lines, its older half is deleted

struct Log {
    bool running;
    std::function<void(std::string_view)> console;
    LogLine line; // the current line, until its line end arrives
    bool started;
} state;

void store_log_piece(std::string_view piece, u32 category, int level)
{
    std::vector<LogLine> &lines = kernel().log;

    while (!piece.empty()) {
        if (!state.started)
            state.line = {category, level, now_us(), {}};
        state.started = true;

        const std::size_t end = piece.find('\n');
        state.line.text += piece.substr(0, end);
        if (end == piece.npos)
            return;

        if (lines.size() >= MAX_LOG_LINES)
            lines.erase(lines.begin(), lines.begin() + MAX_LOG_LINES / 2);
        lines.push_back(std::move(state.line));
        state.started = false;
        piece.remove_prefix(end + 1);
    }
}

void output_log_piece(std::string_view piece, u32 category, int level)
{
    if (!state.running) {
        std::fwrite(piece.data(), 1, piece.size(), stderr);
        return;
    }
    if (state.console)
        state.console(piece);
    store_log_piece(piece, category, level);
}

} // namespace

void log_write(u32 category, int level, const char *text, std::span<const Arg> args)
{
    char piece[512];
    const std::size_t length = format(piece, text, args);
    if (length < sizeof piece)
        return output_log_piece({piece, length}, category, level);

    std::string whole(length + 1, 0);
    format(whole, text, args);
    whole.pop_back();
    output_log_piece(whole, category, level);
}

std::size_t Kernel::countLogged(std::string_view part) const
{
    return std::size_t(std::count_if(log.begin(), log.end(),
                                     [&](const LogLine &line) { return line.text.find(part) != line.text.npos; }));
}

bool Kernel::logged(std::string_view part) const
{
    return std::any_of(log.begin(), log.end(),
                       [&](const LogLine &line) { return line.text.find(part) != line.text.npos; });
}

namespace detail {
const Part log_part = {
    .boot = [](const Options &options) { state = {.running = true, .console = options.console}; },
    .shutdown = [] { state = {}; },
    .count = [](Ledger &) {},
    .describe = [](std::string &) {},
};
} // namespace detail

} // namespace kern
