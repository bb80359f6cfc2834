// Fuzzes the ioctls of a running access point with stations, as the administrator and unprivileged users may send them:
// "set" and "show" commands, and each ioctl number with any buffer. After each command, frames are sent under the new
// settings. Seeds: ioctls.seeds
#include "tests/fuzz/fuzz_testbed.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/os/linux/log.h"

#include <linux/wireless.h>

constexpr int kSet = SIOCIWFIRSTPRIV + 0x02, kShow = SIOCIWFIRSTPRIV + 0x11;

// Returns the n-th keyword of all "set" commands, or of all "show" commands, as `rows` chooses. If n is too large,
// counting starts again from the first keyword.
static std::string nth_keyword(std::span<const PRIV_CMD_ENTRY> COMMAND_FILE::*rows, u32 n)
{
    u32 all = 0;
    for (const COMMAND_FILE *file : all_command_files())
        all += u32((file->*rows).size());
    n %= all;
    for (const COMMAND_FILE *file : all_command_files()) {
        if (n < (file->*rows).size())
            return (file->*rows)[n].keyword;
        n -= u32((file->*rows).size());
    }
    return {};
}

static void sendIoctl(FuzzTestbed &testbed, const std::string &device, int number, const FuzzStep &step,
                      std::span<const u8> content)
{
    kern::Kernel &kernel = testbed.board.kernel;
    const u16 declared = step.where & 0x40 ? u16(step.sequence[0] | step.sequence[1] << 8) : u16(content.size());
    const std::size_t room = std::max<std::size_t>(content.size(), step.where & 0x20 ? 0x2000 : 0);
    u8 *user = kernel.mapUserMemory(room, room, step.where & 0x10 ? room / 2 : room);
    std::copy(content.begin(), content.end(), user);
    iwreq request = {};
    if (step.where & 0x80) // the value is in the request itself, not in a buffer
        std::copy_n(content.begin(), std::min(content.size(), sizeof request.u), reinterpret_cast<u8 *>(&request.u));
    else
        request.u.data = {.pointer = user, .length = declared, .flags = u16(step.flags | step.kind << 8)};
    kernel.ioctl(device, number, request);
    kernel.unmapUserMemory(user);
}

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    runSteps<FuzzNetworks>({data, size}, 300, [](FuzzNetworks &testbed, FuzzStep step, std::span<const u8> content) {
        const std::string device = step.where & 1 ? "vn1" : "vn0";
        const bool set = step.who & 2, typed = step.who & 4;
        std::string text;
        if (typed) {
            text =
                nth_keyword(set ? &COMMAND_FILE::set : &COMMAND_FILE::show, step.sequence[0] | step.sequence[1] << 8);
            step.where &= 0x3F;
            if (set || !content.empty())
                text += '=';
        }
        text.append(content.begin(), content.end());
        const int standard = SIOCIWFIRST + (step.where & 2 ? 32 : 0);
        const int number =
            typed ? (set ? kSet : kShow) : (step.where & 8 ? standard : SIOCIWFIRSTPRIV) + (step.who >> 3);
        testbed.board.kernel.runAsUser(!(step.who & 1), [&] {
            sendIoctl(testbed, device, number, step, {reinterpret_cast<const u8 *>(text.data()), text.size()});
        });
        // A command may have raised the log level: the fuzzer would then count each new log line as new coverage.
        DebugLevel = 0;
        // These frames only exercise the new settings, so they need not arrive.
        const air::Bytes body(700, 0x55);
        for (air::Station *station : {&testbed.friendly, &testbed.sta}) {
            station->sendMessage(air::BROADCAST_ADDRESS, "here");
            testbed.board.kernel.send(device,
                                      air::buildEthernetFrame(station->address(), {2, 0, 0, 0, 0, 8}, 0x88B5, body));
        }
        testbed.wait(step.wait);
    });
    return 0;
}
