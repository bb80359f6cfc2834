// One thing goes wrong at any moment of a card's life: it is reported and undone, and the next open works.
#include "tests/sweep/sweep.h"

#include "tests/fixtures/child_process.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// Puts faults into a card's life and checks that it can still be opened and ended. healthy()
// supplies the counts of allocations, mappings, commands and accesses, sweep() picks moments among
// them, and survive() arms the fault before whole() runs. Complaints are cleared after that, so
// those the fault led to are not held against the steps that follow, and worksAgain() gets the
// ledger of a closed card to go by. Other tests do without a fault and look at the order of the
// start, repeated opens and shifted interrupts.
void survive(const kern::Ledger &closed, const std::function<void(Life &)> &harm)
{
    Life life;
    harm(life);
    life.whole();
    life.chip().complaints.clear(); // of what the fault led to
    life.worksAgain(closed);
    life.ends();
}

} // namespace

// More than a few seconds would mean commands that nobody answers.
TEST(Life, IsOneRoadInOrder)
{
    Board board({.debug = 3});
    ASSERT_EQ(0, board.open("vn0"));
    board.kernel.run(20'000);
    std::size_t at = 0;
    const std::vector<kern::LogLine> &log = board.kernel.log;
    for (const char *stage :
         {"Success to clear FW Own", "Top Init Done!", "Hif Init Done!", "load Rom Patch SUCCESS", "load fw SUCCESS",
          "MCU Init Done!", "E2PROM MAC: =00:51:4c:52:90:10", "EEPROM Init Done!", "MAC Init Done!", "PHY Init Done!",
          "AsicDevInfoUpdate(): Set OwnMac=00:51:4c:52:90:10", "<==== ql_wifi_init, Status=0"}) {
        // The search goes on from the line where the last stage was found, and that is what checks
        // the order. A stage that is not found uses up the log, so all later ones are reported
        // too: read the first report.
        while (at < log.size() && log[at].text.find(stage) == std::string::npos)
            at++;
        EXPECT_LT(at, log.size()) << stage << " is missing, or comes too early";
    }
    EXPECT_LT(board.chip().now(), 2'000'000u);
    EXPECT_EQ(std::vector<std::string>{}, board.chip().firmware->refusals);
    EXPECT_EQ(0, board.close("vn0"));
}

TEST(Life, TenOpensLookLikeOne)
{
    Life life;
    ASSERT_TRUE(life.load());
    // Gives the ledgers while open and after closing, and what the round cost. It starts on a
    // whole second (from 3,400,000 us it first runs 600,000 more), and its length is compared in
    // steps of 100 ms.
    const auto once = [&] {
        // What is done periodically falls on the same moments then.
        life.kernel.run(1'000'000 - life.chip().now() % 1'000'000);
        const u64 commands = life.chip().firmware->waited, start = life.chip().now();
        life.kernel.faults = {};
        EXPECT_TRUE(life.open());
        EXPECT_TRUE(life.onAir());
        const kern::Ledger open = life.kernel.ledger();
        life.traffic();
        life.close();
        return std::tuple{open,
                          life.kernel.ledger(),
                          life.kernel.faults.allocations,
                          life.kernel.faults.mappings,
                          life.chip().firmware->waited - commands,
                          (life.chip().now() - start) / 100'000};
    };
    once(); // makes what stays until the driver goes
    const auto second = once();
    for (int n = 3; n <= 10; n++)
        EXPECT_EQ(second, once()) << n;
    life.ends();
}

TEST(Sweep, AnAllocationFails)
{
    const Counts counts = healthy();
    sweep(counts.allocations, 30,
          [&](u64 n) { survive(counts.closed, [&](Life &life) { life.kernel.faults.allocation = n; }); });
}

TEST(Sweep, AMappingFails)
{
    const Counts counts = healthy();
    sweep(counts.mappings, 20,
          [&](u64 n) { survive(counts.closed, [&](Life &life) { life.kernel.faults.mapping = n; }); });
}

TEST(Sweep, ACommandIsAnsweredLateWrongOrNever)
{
    const Counts counts = healthy();
    const u64 kinds = manners.size();
    sweep(counts.commands * kinds, 35, [&](u64 n) {
        // Each pair of command and manner comes once. With four manners, n = 1 to 4 would be
        // command 1 in manners 1, 2, 3 and 0, and n = 5 command 2 in manner 1.
        survive(counts.closed,
                [&](Life &life) { treat_nth(*life.chip().firmware, (n + kinds - 1) / kinds, manners[n % kinds]); });
    });
}

// What each fault alone does not show. The moment is the seed that chose them.
TEST(Sweep, TwoThingsGoWrong)
{
    const Counts counts = healthy();
    sweep(10'000, 40, [&](u64 seed) {
        std::mt19937_64 random(seed);
        const auto moment = [&](u64 last) { return 1 + random() % last; };
        std::string what = "seed " + std::to_string(seed);
        const auto harm = [&](Life &life, u64 kind) {
            const u64 n = moment(kind == 0 ? counts.allocations : kind == 1 ? counts.mappings : counts.commands);
            const u64 manner = random() % manners.size();
            what += kind == 0 ? ", allocation " : kind == 1 ? ", mapping " : ", command ";
            what += std::to_string(n) + (kind > 1 ? " in manner " + std::to_string(manner) : "");
            if (kind == 0)
                life.kernel.faults.allocation = n;
            else if (kind == 1)
                life.kernel.faults.mapping = n;
            else
                treat_nth(*life.chip().firmware, n, manners[manner]);
        };
        const u64 first = random() % 4;
        survive(counts.closed, [&](Life &life) {
            harm(life, first);
            // faults.allocation and faults.mapping hold one number each, so a second fault of the
            // same kind would replace the first. After an allocation (0) a mapping (1) fails,
            // after a mapping a command (2); after a command any kind may follow.
            harm(life, first < 2 ? first + 1 : random() % 4); // each kind of memory fails once
        });
        if (failed_since_fork())
            ADD_FAILURE() << what;
    });
}

TEST(Sweep, TheCardIsGone)
{
    constexpr u64 probe = 12; // accesses of it, and each of them counts
    const auto gone = [](u64 n) {
        Life life;
        life.chip().vanishAfter(n);
        life.whole();
        life.chip().complaints.clear();
        life.ends();
    };
    // The first twelve accesses are swept on their own, then the whole life. worksAgain() is not
    // called, as there is no card left to open.
    sweep(probe, probe, gone);
    sweep(healthy().accesses, 40, gone);
}

TEST(Sweep, InterruptsComeAtOtherMoments)
{
    const Counts counts = healthy();
    sweep(100, 20, [&](u64 seed) {
        Life life(true, seed);
        ASSERT_TRUE(life.load());
        ASSERT_TRUE(life.open());
        EXPECT_TRUE(life.onAir());
        life.traffic();
        // No fault was put in, so here a refused command counts as an error.
        EXPECT_EQ(std::vector<std::string>{}, life.chip().firmware->refusals);
        life.close();
        life.worksAgain(counts.closed);
        life.ends();
    });
}
