#include "tests/sweep/sweep.h"

#include "ql_wifi/entry/pci.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"
#include "tests/fixtures/child_process.h"
#include "tests/fixtures/station.h"

#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <sched.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace {

struct Running {
    u64 moment;
    std::FILE *output;
};

constexpr u64 kMaxBoardTime = 100'000'000;     // µs: how much of the board's time a scenario may take
constexpr u8 kChannel = 36;                    // the channel in the board's profile
constexpr std::size_t kMaxPrintedBytes = 3000; // limit for the printed output of a failed scenario

// Runs scenarios side by side, each in a process of its own, and prints the output of each that fails. The number of a
// scenario is its "moment". If scenarios have failed, waitAndReportFailures() fails the test and lists their moments.
class ScenarioRunner {
  public:
    void startScenario(u64 moment, const std::function<void(u64)> &scenario, unsigned seconds = kSeconds)
    {
        std::FILE *output = std::tmpfile();
        const pid_t child = start_child([&] {
            dup2(fileno(output), STDOUT_FILENO);
            dup2(fileno(output), STDERR_FILENO);
            stayOnThisProcessor();
            limitProcessTime(seconds);
            scenario(moment);
        });
        running[child] = {moment, output};
    }

    void reportNextEndedChild()
    {
        int status = 0;
        const auto ended = running.find(wait(&status));
        if (ended == running.end())
            return;
        const auto [moment, output] = ended->second;
        if (status) {
            const char *how = WIFSIGNALED(status) ? strsignal(WTERMSIG(status)) : "failed";
            std::printf("moment %llu: %s\n%s\n", static_cast<unsigned long long>(moment), how,
                        readChildOutput(output).c_str());
            std::fflush(stdout);
            failures += " " + std::to_string(moment);
        }
        std::fclose(output);
        running.erase(ended);
    }

    void waitAndReportFailures()
    {
        while (!running.empty())
            reportNextEndedChild();
        if (!failures.empty())
            ADD_FAILURE() << "moments" << failures;
    }

    std::size_t size() const { return running.size(); }

  private:
    // Only one thread of a scenario runs at any time. On a single processor, the threads take turns much faster than on
    // several. If this call fails, the scenario only takes longer.
    static void stayOnThisProcessor()
    {
        cpu_set_t one;
        CPU_ZERO(&one);
        CPU_SET(sched_getcpu(), &one);
        sched_setaffinity(0, sizeof one, &one);
    }

    // Limits the processor time of this process. A limit on elapsed time would make scenarios fail on a busy machine,
    // so the alarm that ends a sleeping process comes only after 20 times as many seconds.
    static void limitProcessTime(unsigned seconds)
    {
        const rlimit limit{seconds, seconds + 1};
        setrlimit(RLIMIT_CPU, &limit);
        alarm(20 * seconds);
    }

    static std::string readChildOutput(std::FILE *output)
    {
        std::string text(kMaxPrintedBytes, 0);
        std::fseek(output, 0, SEEK_SET);
        text.resize(std::fread(text.data(), 1, text.size(), output));
        return text;
    }

    std::map<pid_t, Running> running;
    std::string failures;
};

// True: of each kind of resource, at most as many are in use as in "usual". There may be fewer: if an allocation fails
// while the driver is loaded, the driver works without this memory.
bool has_no_leaked_resources(const kern::Ledger &left, const kern::Ledger &usual)
{
    using Fields = std::array<std::size_t, sizeof(kern::Ledger) / sizeof(std::size_t)>;
    const auto a = std::bit_cast<Fields>(left), b = std::bit_cast<Fields>(usual);
    return std::ranges::equal(a, b, std::less_equal{});
}

} // namespace

void runScenarioSweep(u64 last, u64 some, const std::function<void(u64)> &scenario, unsigned seconds)
{
    const char *wish = std::getenv("SWEEP");
    const bool whole = wish && std::string_view(wish) == "whole";
    if (wish && !whole) {
        const u64 moment = std::strtoull(wish, nullptr, 10);
        ASSERT_GT(moment, 0u) << "SWEEP=" << wish << " is neither \"whole\" nor a moment's number";
        return scenario(moment);
    }

    ASSERT_GT(last, 0u);
    const u64 count = whole ? last : std::min(some, last);
    ScenarioRunner lives;
    for (u64 i = 1; i <= count; i++) {
        lives.startScenario(i * last / count, scenario, seconds);
        if (lives.size() >= (whole ? std::max(4u, std::thread::hardware_concurrency()) : 2))
            lives.reportNextEndedChild();
    }
    lives.waitAndReportFailures();
}

Counts countOperationsInChild(const std::function<Counts()> &scenario)
{
    void *shared = mmap(nullptr, sizeof(Counts), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    Counts &counts = *static_cast<Counts *>(shared);
    ScenarioRunner lives;
    lives.startScenario(0, [&](u64) { counts = scenario(); });
    lives.waitAndReportFailures();
    const Counts result = counts;
    munmap(shared, sizeof(Counts));
    return result;
}

Counts countOperationsWithoutFault()
{
    return countOperationsInChild([] {
        CardScenario scenario;
        scenario.runCardLifecycle();
        const kern::Faults &seen = scenario.kernel.faults;
        return Counts{seen.allocations, seen.mappings, scenario.chip().firmware->commands_with_reply,
                      scenario.chip().accesses(), scenario.kernel.ledger()};
    });
}

const std::vector<chip::ReplyQuirk> quirks = {
    {.times = 1, .mute = true},     {.times = 1, .late_us = 100'000}, {.times = 1, .late_us = 6'000'000},
    {.times = 1, .length = u16(0)}, {.times = 1, .length = u16(3)},   {.times = 1, .length = u16(1500)},
    {.times = 1, .status = 1},
};

void set_nth_reply_quirk(chip::Firmware &firmware, u64 n, const chip::ReplyQuirk &manner)
{
    firmware.watcher = [&firmware, n, manner, others = firmware.watcher](const chip::Command &command) mutable {
        if (others)
            others(command);
        if (command.waits() && --n == 0)
            firmware.setReplyQuirk(command.cid, command.ext, manner);
    };
}

CardScenario::CardScenario(bool shuffle, u64 seed) : Board({.seed = seed, .shuffle = shuffle, .load_driver = false}) {}

bool CardScenario::loadDriver()
{
    kernel.loadModule(ql5290_module);
    return kernel.device("vn0");
}

bool CardScenario::open()
{
    const bool opened = Board::open("vn0") == 0;
    kernel.run(20'000);
    return opened;
}

void CardScenario::exchangeFramesAndShowEeprom()
{
    add_test_station(VsmpOsGetNetDevPriv(kernel.device("vn0")));
    const std::vector<u8> frame = station_frame(1000);
    chip().data->receiveEthernet(100, frame);
    for (int i = 0; i < 20; i++)
        kernel.send("vn0", frame);
    kernel.run(20'000);
    show("vn0", "e2pinfo");
}

void CardScenario::close() { Board::close("vn0"); }

void CardScenario::runCardLifecycle()
{
    if (!loadDriver() || !open())
        return;
    EXPECT_TRUE(testBssUnlessCardGone()) << "an open that reports success";
    exchangeFramesAndShowEeprom();
    close();
}

bool CardScenario::testFrameForwarding(std::size_t frames)
{
    // Removes the injected faults during this test, since a fault may rightly lose a frame.
    const kern::Faults armed = std::exchange(kernel.faults, {});
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(kernel.device("vn0"));
    pAd->ApCfg.MBSSID[0].wdev.ForbidTx = 0;
    add_test_station(pAd);
    const std::vector<u8> frame = station_frame(600);
    const std::size_t sent = chip().data->sent.size();
    kernel.takeReceivedFrames("vn0");
    for (std::size_t i = 0; i < frames; i++) {
        kernel.send("vn0", frame);
        chip().data->receiveEthernet(1, frame);
    }
    kernel.run(50'000);
    kernel.faults = armed;
    return chip().data->sent.size() - sent == frames && kernel.takeReceivedFrames("vn0").size() == frames;
}

bool CardScenario::testBssUnlessCardGone()
{
    const chip::State &now = chip().state;
    const u8 band = now.own_macs[0].band;
    const bool tuned = now.bands[band].on && now.bands[band].control_channel == kChannel &&
                       (chip().peek(0x21230 + 0x100 * band) & 0xFF) == kChannel;
    const bool good = now.own_macs[0].active && now.bsses[0].active && tuned && testFrameForwarding(20);
    return good || chip().gone();
}

void CardScenario::expectOpenAndCloseWithoutFault(const kern::Ledger &closed)
{
    kernel.faults = {};
    chip().firmware->watcher = nullptr; // removes a fault that has not occurred yet
    if (!kernel.device("vn0")) {
        kernel.unloadModule();
        ASSERT_TRUE(loadDriver());
    }
    EXPECT_TRUE(open());
    EXPECT_TRUE(testBssUnlessCardGone());
    close();
    EXPECT_TRUE(has_no_leaked_resources(kernel.ledger(), closed)) << kernel.describe(kernel.ledger());
}

void CardScenario::unloadDriverAndExpectNoLeaks()
{
    kernel.unloadModule();
    EXPECT_EQ(kern::Ledger{}, kernel.ledger()) << kernel.describe({});
    EXPECT_LT(chip().now(), kMaxBoardTime);
}
