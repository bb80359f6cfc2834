// Whatever a factory starts and stops, by text or by its tool: the next frames leave, all of them, or their start
// fails.
#include "tests/fixtures/qa_tool.h"
#include "tests/test_mode/factory.h"

namespace {

enum : u8 { FRAMES = 1, CARRIER = 2, TONE = 4, SAID = 8, ALL = 15 }; // SAID: a tone that is only in the log

struct Bench : Factory {
    Bench(u8 its_band, const std::string &profile, const std::vector<std::string> &devices)
        : Factory(profile, devices), device(its_band ? "vn1" : "vn0"), tool(kernel, device), idx(its_band)
    {
        EXPECT_EQ(0, type("ATE=ATESTART"));
    }
    ~Bench() { EXPECT_EQ(0, type("ATE=ATESTOP")); }

    const std::string device;
    QaTool tool;
    const u8 idx;

    ATE_BAND_INFO &band() { return Factory::band(idx); }
    bool type(const std::string &commands) { return set(device, commands); }
    bool ask(u16 id, const std::vector<u32> &parameters = {}) { return tool.ask(id, parameters).status; }
    bool describe(const std::string &count) // a sequence
    {
        return type("ATEMPSPHY=1:1,ATEMPSRATE=1:7,ATEMPSLEN=1:100,ATEMPSTXCNT=1:" + count);
    }
};

struct Step {
    const char *name;
    u8 what; // it starts, or ends
    bool (*take)(Bench &, u32 frames);
};

const Step kStarts[] = {
    {"TXFRAME", FRAMES, [](Bench &b, u32 n) { return b.type("ATETXCNT=" + std::to_string(n) + ",ATE=TXFRAME"); }},
    {"ATESTARTTXEXT", FRAMES,
     [](Bench &b, u32 n) {
         return b.type("ATESTARTTXEXT=" + std::to_string(b.idx) + ":" + std::to_string(n) + ":1:7:0:0:0:0:0:1:9:0:1:1");
     }},
    {"1002", FRAMES,
     [](Bench &b, u32 n) {
         return b.ask(0x1002, {n, 100 << 16});
     }},
    {"1600/3", FRAMES,
     [](Bench &b, u32 n) {
         return b.ask(0x1600, {3, 13, b.idx, n, 1, 7, 0, 0, 0, 0, 0, 1, 9, 0, 1, 1});
     }},
    {"ATEMPSTXSTART", FRAMES,
     [](Bench &b, u32 n) { return b.describe(std::to_string(n)) || b.type("ATEMPSTXSTART=1"); }},
    {"1519", FRAMES, [](Bench &b, u32 n) { return b.describe(std::to_string(n)) || b.ask(0x1519, {b.idx}); }},
    {"TXCONT", CARRIER, [](Bench &b, u32) { return b.type("ATE=TXCONT"); }},
    {"1311", CARRIER,
     [](Bench &b, u32) {
         return b.ask(0x1311, {b.idx, 1, 1, 1, 0, 6, 7, 6, 3});
     }},
    {"1310", TONE,
     [](Bench &b, u32) {
         return b.ask(0x1310, {b.idx, 1, 0, 0, 0, 0, 0, b.idx, 1, 1});
     }},
    {"TXCARR", SAID, [](Bench &b, u32) { return b.type("ATE=TXCARR"); }},
    {"TXCARRSUPP", SAID, [](Bench &b, u32) { return b.type("ATE=TXCARRSUPP"); }},
    {"RXFRAME", 0, [](Bench &b, u32) { return b.type("ATE=RXFRAME"); }},
};
const Step kStops[] = {
    {"TXSTOP", ALL, [](Bench &b, u32) { return b.type("ATE=TXSTOP"); }},
    {"1600/5", ALL,
     [](Bench &b, u32) {
         return b.ask(0x1600, {5, 1, b.idx});
     }},
    {"ATESTART", ALL, [](Bench &b, u32) { return b.type("ATE=ATESTART"); }},
    {"1007", FRAMES | SAID, [](Bench &b, u32) { return b.ask(0x1007); }},
    {"151A", FRAMES | SAID, [](Bench &b, u32) { return b.ask(0x151A, {b.idx}); }},
    {"TXCONTSTOP", CARRIER, [](Bench &b, u32) { return b.type("ATE=TXCONTSTOP"); }},
    {"1311 off", CARRIER,
     [](Bench &b, u32) {
         return b.ask(0x1311, {b.idx, 0});
     }},
    {"1310 off", TONE,
     [](Bench &b, u32) {
         return b.ask(0x1310, {b.idx, 0, 0, 0, 0, 0, 0, b.idx});
     }},
    {"RXSTOP", 0, [](Bench &b, u32) { return b.type("ATE=RXSTOP"); }},
};

// Frames of a start are over once their count was sent.
void go_through_all_pairs(Bench &bench)
{
    constexpr u32 few = 3, more = 5, endless = 1'000'000;
    for (const Step &start : kStarts)
        for (const Step &stop : kStops)
            for (const u32 count : {few, endless}) {
                if (count == endless && start.what != FRAMES)
                    continue;
                SCOPED_TRACE(std::string(start.name) + ", " + stop.name + (count == few ? "" : " in the middle"));
                EXPECT_FALSE(start.take(bench, count));
                bench.wait(1);
                EXPECT_FALSE(stop.take(bench, 0));
                bench.wait(2); // what was on its way is gone
                const u8 left = count == few && start.what == FRAMES ? u8(0) : u8(start.what & ~stop.what);
                const auto &air = bench.air_of(bench.idx).test;
                EXPECT_EQ(std::pair(!!(left & CARRIER), !!(left & TONE)), std::pair(air.carrier, air.tone));

                bench.sent.clear();
                const ATE_BAND_INFO &band = bench.band();
                const std::tuple before(band.TxCount, band.TxLength, band.TxMode, band.Mcs);
                EXPECT_EQ(left != 0, bench.ask(0x1002, {more, 200 << 16}));
                if (left) {
                    EXPECT_TRUE(kStarts[3].take(bench, more));
                    EXPECT_EQ(before, std::tuple(band.TxCount, band.TxLength, band.TxMode, band.Mcs));
                }
                bench.wait(2);
                if (left & FRAMES) {
                    EXPECT_LT(more, bench.sent.size()) << "they go on";
                } else {
                    EXPECT_EQ(left ? 0 : more, bench.sent.size());
                }
                EXPECT_FALSE(bench.type("ATE=ATESTART"));
            }
}

} // namespace

TEST(StartAndStop, InAllPairsOnTheOnlyBand)
{
    Bench bench(0, "SSID=ci\n", {"vn0"});
    go_through_all_pairs(bench);
}

TEST(StartAndStop, InAllPairsOnEachOfTwoBands)
{
    for (const u8 band : {0, 1}) {
        Bench bench(band, TWO_BANDS, {"vn0", "vn1"});
        go_through_all_pairs(bench);
    }
}

// They would count as started, and nothing be on the air, or nobody listen.
TEST(StartAndStop, NeedsARadioThatIsOn)
{
    for (const char *off : {"RadioOn=0", "low power"}) {
        Bench bench(0, "SSID=ci\n", {"vn0"});
        const bool sleeps = off[0] == 'l';
        EXPECT_FALSE(sleeps ? bench.ask(0x110B, {1}) : bench.type(off));
        const u64 asked = bench.qchip.now();
        for (const Step &start : kStarts)
            EXPECT_TRUE(start.take(bench, 3)) << start.name << ", " << off;
        EXPECT_TRUE(bench.ask(0x1006)) << off;
        EXPECT_GT(asked + 1'000'000, bench.qchip.now()) << "it waits for a firmware that sleeps";
        EXPECT_FALSE(sleeps ? bench.ask(0x110B, {0}) : bench.type("RadioOn=1"));
        EXPECT_FALSE(kStarts[0].take(bench, 3));
        bench.wait(20);
        EXPECT_EQ(3u, bench.sent.size()) << off;
    }
}

// What was begun there, nobody would end.
TEST(StartAndStop, NeedsABandThatIsThere)
{
    Bench bench(0, "SSID=ci\n", {"vn0"});
    EXPECT_EQ(2, bench.tool.ask(0x1310, {1, 1, 0, 0, 0, 0, 0, 1, 5, 5}).status);
    EXPECT_EQ(2, bench.tool.ask(0x1311, {1, 1, 1, 1, 0, 36, 7, 36, 3}).status);
    EXPECT_EQ(2, bench.tool.ask(0x1600, {1, 10, 1, 36, 0, 0, 0, 0, 0, 1, 0}).status);
    EXPECT_TRUE(bench.type("ATESTARTTXEXT=1:10:1:7:0:0:0:0:0:1:9:0:1:1"));
    EXPECT_FALSE(bench.air_of(1).test.tone || bench.air_of(1).test.carrier);
}
