#include "board/board.h"
#include "board/shell.h"
#include "platform/air/capture.h"
#include "platform/kernel/sched.h"
#include "ql_wifi/entry/pci.h"

#include <algorithm>
#include <charconv>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <iostream>
#include <optional>
#include <system_error>
#include <unistd.h>

static constexpr const char *kUsage =
    "usage: run [--root DIR] [--cards N] [--debug N] [--seed N] [--log FILE] [--capture FILE]\n"
    "  --root DIR      the board's file system; without it the board brings its own\n"
    "  --cards N       cards in its slots, 1 unless told otherwise; the driver takes 3\n"
    "  --debug N       how much the driver logs: 0 the least, 1 errors, 3 its steps, 6 all;\n"
    "                  3 unless told otherwise\n"
    "  --seed N        the same random numbers in each run\n"
    "  --log FILE      writes the kernel log there, or here between the answers: --log -\n"
    "  --capture FILE  writes there what passes through the air, as a pcap file\n"
    "Commands come from the standard input. Try: help\n";

template <class T>
static bool read_number(const char *text, T most, T &value)
{
    const char *end = text + std::strlen(text);
    const auto [stop, error] = std::from_chars(text, end, value);
    return stop == end && error == std::errc{} && value >= 0 && value <= most;
}

struct Arguments {
    BoardOptions board{.debug = 3, .seed = 0};
    std::string log, capture; // file names; empty: none. log: "-" is the standard output
};

// Parses the command line. Returns nothing if it is wrong, after an error message.
static std::optional<Arguments> parse_board_arguments(int count, char **arguments)
{
    Arguments result;
    BoardOptions &options = result.board;
    for (int i = 1; i < count; i += 2) {
        const std::string_view name = arguments[i];
        const char *value = i + 1 < count ? arguments[i + 1] : nullptr;
        const bool right = value && (name == "--root"      ? std::filesystem::is_directory(options.root = value)
                                     : name == "--cards"   ? read_number(value, 16, options.cards)
                                     : name == "--debug"   ? read_number(value, 6, options.debug)
                                     : name == "--seed"    ? read_number(value, ~u64(0), options.seed)
                                     : name == "--log"     ? !(result.log = value).empty()
                                     : name == "--capture" ? !(result.capture = value).empty()
                                                           : false);
        if (!right) {
            std::cerr << name << (value ? std::string(" ") + value : "")
                      << (value && name == "--root" ? ": no such folder\n" : ": not understood\n") << kUsage;
            return std::nullopt;
        }
    }
    return result;
}

// Makes Ctrl+C and termination signals end the command input. The board then shuts down in order, and deletes its
// temporary file system. A second Ctrl+C ends the program at once. SIGPIPE is ignored.
static void install_signal_handlers()
{
    static const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
    struct sigaction action = {};
    action.sa_handler = [](int) { dup2(nothing, STDIN_FILENO); };
    action.sa_flags = SA_RESETHAND;
    for (const int number : {SIGINT, SIGTERM, SIGHUP})
        sigaction(number, &action, nullptr);
    signal(SIGPIPE, SIG_IGN);
}

// Starts the board and runs the commands from the standard input. False: the driver did not load or a command failed,
// and an error message was printed.
static bool run_board(BoardOptions options, air::Medium &air, bool log_is_here)
{
    const int cards = options.cards;
    Board board(std::move(options));
    for (int i = 0; i < cards; i++)
        board.chip(i).attachToMedium(air);
    if (board.loaded)
        std::cerr << "the driver answered " << board.loaded << " when it was loaded\n";
    Shell shell(board.kernel, ql5290_module, air, std::cout, std::cerr);
    shell.prints_driver_log = !log_is_here;
    shell.keywords = driver_keywords;
    const bool is_terminal = isatty(STDIN_FILENO);
    if (is_terminal)
        std::cout << "This is the shell of a simulated router board. \"help\" lists its commands, Ctrl+D ends it.\n";
    shell.run(std::cin, is_terminal);
    std::cout << std::flush;
    return !board.loaded && !shell.failed();
}

int main(int count, char **arguments)
try {
    if (std::find(arguments, arguments + count, std::string_view("--help")) != arguments + count) {
        std::cout << kUsage;
        return 0;
    }
    auto wanted = parse_board_arguments(count, arguments);
    if (!wanted)
        return 2;
    install_signal_handlers();
    std::ofstream log;
    const bool log_is_here = wanted->log == "-";
    if (!wanted->log.empty() && !log_is_here) {
        log.open(wanted->log);
        if (!log)
            throw std::system_error(errno, std::generic_category(), wanted->log);
    }
    if (!wanted->log.empty()) // each line begins with its time, as in dmesg
        wanted->board.console = [&out = log_is_here ? std::cout : log,
                                 line_begins = true](std::string_view piece) mutable {
            for (const char c : piece) {
                if (line_begins)
                    write_log_time(out, kern::now_us());
                out << c;
                line_begins = c == '\n';
            }
            out.flush(); // if a fault ends the program, the log has its last lines
        };

    air::Medium air;
    std::optional<air::Capture> capture;
    if (!wanted->capture.empty())
        capture.emplace(air, wanted->capture);
    const bool good = run_board(std::move(wanted->board), air, log_is_here);
    if (capture && !capture->hasAllFrames()) {
        std::cerr << wanted->capture << ": could not be written to its end\n";
        return 1;
    }
    return !good;
} catch (const std::system_error &error) { // a folder or file can't be read or created
    std::cerr << error.what() << "\n";
    return 1;
}
