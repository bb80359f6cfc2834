// Runs each command or request that starts a transmission or reception, and then each command or request that stops
// one. Afterwards, a new transmission must send all its frames, or its start must fail.
#include "tests/fixtures/qa_tool.h"
#include "tests/test_mode/ate_testbed.h"

namespace {

enum : u8 {
    FRAMES = 1,
    CARRIER = 2,
    TONE = 4,
    LOGGED_TONE = 8, // the command only writes to the log, and no tone is sent
    ALL = 15,
    RECEPTION = 16 // the chip reports received frames with their signal levels
};

struct StartStopTestbed : AteTestbed {
    StartStopTestbed(u8 its_band, const std::string &profile, const std::vector<std::string> &devices)
        : AteTestbed(profile, devices), device(its_band ? "vn1" : "vn0"), tool(kernel, device), idx(its_band)
    {
        EXPECT_EQ(0, commandsFail("ATE=ATESTART"));
    }
    ~StartStopTestbed() { EXPECT_EQ(0, commandsFail("ATE=ATESTOP")); }

    const std::string device;
    QaTool tool;
    const u8 idx;

    ATE_BAND_INFO &band() { return AteTestbed::band(idx); }
    bool commandsFail(const std::string &commands) { return set(device, commands); }
    bool requestFails(u16 id, const std::vector<u32> &parameters = {})
    {
        return tool.sendRequest(id, parameters).status;
    }
};

bool tx_start_fails(StartStopTestbed &b, u32 frames) { return b.requestFails(0x1002, {frames, 100 << 16}); }
bool extended_tx_start_fails(StartStopTestbed &b, u32 frames)
{
    return b.requestFails(0x1600, {3, 13, b.idx, frames, 1, 7, 0, 0, 0, 0, 0, 1, 9, 0, 1, 1});
}
template <u32 ON>
bool continuous_tx_request_fails(StartStopTestbed &b, u32)
{
    return b.requestFails(0x1311, {b.idx, ON, 1, 1, 0, 6, 7, 6, 3});
}
template <u32 ON>
bool tone_request_fails(StartStopTestbed &b, u32)
{
    return b.requestFails(0x1310, {b.idx, ON, 0, 0, 0, 0, 0, b.idx, 1, 1});
}

struct Step {
    // Private commands that the step runs. # stands for the band, * for the number of frames. If "take" is set, the
    // step calls "take" instead, and this text is only its name in failure messages.
    const char *name;
    u8 what; // kinds of transmission or reception that the step starts or stops
    bool (*take)(StartStopTestbed &, u32 frames) = nullptr;
    bool first_band_only = false;

    bool operator()(StartStopTestbed &bench, u32 frames) const
    {
        if (take)
            return take(bench, frames);
        std::string commands;
        for (const char *c = name; *c; c++)
            commands += *c == '#' ? std::to_string(bench.idx) : *c == '*' ? std::to_string(frames) : std::string(1, *c);
        return bench.commandsFail(commands);
    }
};

const Step kStarts[] = {
    {"ATETXCNT=*,ATE=TXFRAME", FRAMES},
    {"ATETXCNT=*,ATE=TXFRAMESKB", FRAMES},
    {"ATESTARTTXEXT=#:*:1:7:0:0:0:0:0:1:9:0:1:1", FRAMES},
    {"1002", FRAMES, tx_start_fails},
    {"1600/3", FRAMES, extended_tx_start_fails},
    {"ATEMPSPHY=1:1,ATEMPSLEN=1:100,ATEMPSTXCNT=1:*,ATEMPSTXSTART=1", FRAMES},
    {"1519", FRAMES,
     [](StartStopTestbed &b, u32 n) {
         return b.commandsFail("ATEMPSTXCNT=1:" + std::to_string(n)) || b.requestFails(0x1519, {b.idx});
     }},
    {"ATE=TXCONT", CARRIER},
    {"1311", CARRIER, continuous_tx_request_fails<1>},
    {"1501", CARRIER,
     [](StartStopTestbed &b, u32) {
         return b.requestFails(0x1501, {1, 0, 6, 7, 0});
     },
     true},
    {"1310", TONE, tone_request_fails<1>},
    {"ATE=TXCARR", LOGGED_TONE},
    {"ATE=TXCARRSUPP", LOGGED_TONE},
    {"ATE=RXFRAME", RECEPTION},
    {"1006", RECEPTION, [](StartStopTestbed &b, u32) { return b.requestFails(0x1006); }},
};
const Step kStops[] = {
    {"ATE=TXSTOP", ALL},
    {"1600/5", ALL,
     [](StartStopTestbed &b, u32) {
         return b.requestFails(0x1600, {5, 1, b.idx});
     }},
    {"ATE=ATESTART", ALL | RECEPTION},
    {"1007", FRAMES | LOGGED_TONE, [](StartStopTestbed &b, u32) { return b.requestFails(0x1007); }},
    {"ATEMPSTXSTART=0", FRAMES | LOGGED_TONE},
    {"151A", FRAMES | LOGGED_TONE, [](StartStopTestbed &b, u32) { return b.requestFails(0x151A, {b.idx}); }},
    {"ATE=TXCONTSTOP", CARRIER},
    {"1311 off", CARRIER, continuous_tx_request_fails<0>},
    {"1008", CARRIER, [](StartStopTestbed &b, u32) { return b.requestFails(0x1008); }, true},
    {"1310 off", TONE, tone_request_fails<0>},
    {"ATE=RXSTOP", RECEPTION},
    {"100A", RECEPTION, [](StartStopTestbed &b, u32) { return b.requestFails(0x100A); }},
};

void check_start_stop_pair(StartStopTestbed &bench, const Step &start, const Step &stop, bool all_are_sent)
{
    constexpr u32 few = 3, more = 5, endless = 1'000'000;
    SCOPED_TRACE(std::string(start.name) + ", " + stop.name + (all_are_sent ? "" : " in the middle"));
    EXPECT_FALSE(start(bench, all_are_sent ? few : endless));
    bench.wait(1);
    EXPECT_FALSE(stop(bench, 0));
    bench.wait(2); // lets the last frames leave the chip
    const u8 left = start.what & ~stop.what & (all_are_sent ? ALL & ~FRAMES : ALL);
    const auto &air = bench.radio_of_band(bench.idx).test;
    EXPECT_EQ(std::pair(!!(left & CARRIER), !!(left & TONE)), std::pair(air.carrier, air.tone));

    bench.sent.clear();
    const ATE_BAND_INFO &band = bench.band();
    const std::tuple before(band.TxCount, band.TxLength, band.TxMode, band.Mcs);
    EXPECT_EQ(left != 0, tx_start_fails(bench, more));
    if (left) {
        EXPECT_TRUE(extended_tx_start_fails(bench, more));
        EXPECT_EQ(before, std::tuple(band.TxCount, band.TxLength, band.TxMode, band.Mcs));
    }
    bench.wait(2);
    if (left & FRAMES) {
        EXPECT_LT(more, bench.sent.size()) << "they go on";
    } else {
        EXPECT_EQ(left ? 0 : more, bench.sent.size());
    }
    EXPECT_EQ((start.what & ~stop.what & RECEPTION) != 0, air.vectors) << "received frames have their signal levels";
    EXPECT_FALSE(bench.commandsFail("ATE=ATESTART"));
}

void check_all_start_stop_pairs(StartStopTestbed &bench)
{
    for (const Step &start : kStarts)
        for (const Step &stop : kStops) {
            if (bench.idx && (start.first_band_only || stop.first_band_only))
                continue;
            check_start_stop_pair(bench, start, stop, true);
            if (start.what == FRAMES)
                check_start_stop_pair(bench, start, stop, false);
        }
}

} // namespace

TEST(AteStartStopPairs, StopEndsMatchingTxOrRxOnSingleBandCard)
{
    StartStopTestbed bench(0, "SSID=ci\n", {"vn0"});
    check_all_start_stop_pairs(bench);
}

TEST(AteStartStopPairs, StopEndsMatchingTxOrRxOnEachBandOfDbdcCard)
{
    for (const u8 band : {0, 1}) {
        StartStopTestbed bench(band, DBDC_PROFILE, {"vn0", "vn1"});
        check_all_start_stop_pairs(bench);
    }
}

// While the radio is off, a start must fail. Otherwise it would report success, though nothing is sent or received.
TEST(AteStartStopPairs, StartFailsIfRadioIsOff)
{
    for (const char *off : {"RadioOn=0", "low power"}) {
        StartStopTestbed bench(0, "SSID=ci\n", {"vn0"});
        const bool sleeps = off[0] == 'l';
        EXPECT_FALSE(sleeps ? bench.requestFails(0x110B, {1}) : bench.commandsFail(off));
        const u64 asked = bench.qchip.now();
        for (const Step &start : kStarts)
            EXPECT_TRUE(start(bench, 3)) << start.name << ", " << off;
        EXPECT_TRUE(bench.requestFails(0x1006)) << off;
        EXPECT_GT(asked + 1'000'000, bench.qchip.now()) << "it waits for a firmware that sleeps";
        EXPECT_FALSE(sleeps ? bench.requestFails(0x110B, {0}) : bench.commandsFail("RadioOn=1"));
        EXPECT_FALSE(tx_start_fails(bench, 3));
        bench.wait(20);
        EXPECT_EQ(3u, bench.sent.size()) << off;
    }
}

// A start must fail on a band that the card doesn't have, since no stop could end this transmission.
TEST(AteStartStopPairs, StartFailsOnMissingBand)
{
    StartStopTestbed bench(0, "SSID=ci\n", {"vn0"});
    EXPECT_EQ(2, bench.tool.sendRequest(0x1310, {1, 1, 0, 0, 0, 0, 0, 1, 5, 5}).status);
    EXPECT_EQ(2, bench.tool.sendRequest(0x1311, {1, 1, 1, 1, 0, 36, 7, 36, 3}).status);
    EXPECT_EQ(2, bench.tool.sendRequest(0x1600, {1, 10, 1, 36, 0, 0, 0, 0, 0, 1, 0}).status);
    EXPECT_TRUE(bench.commandsFail("ATESTARTTXEXT=1:10:1:7:0:0:0:0:0:1:9:0:1:1"));
    EXPECT_FALSE(bench.radio_of_band(1).test.tone || bench.radio_of_band(1).test.carrier);
}
