// Private commands of the test mode in random order. Afterwards, stations must be able to join the access point.
#include "tests/test_mode/commands/ate_dual_band_testbed.h"

#include <random>

// Commands that wait for seconds are left out. The card may send endless test frames meanwhile, and simulating these
// would take too long.
static constexpr const char *kCommands[] = {
    "ATE=ATESTART",
    "ATE=ATESTOP",
    "ATE=TXFRAME",
    "ATE=TXFRAMESKB",
    "ATE=TXSTOP",
    "ATE=RXFRAME",
    "ATE=RXSTOP",
    "ATE=TXCONT",
    "ATE=TXCONTSTOP",
    "ATE=TXCARR",
    "ATE=TXCARRSUPP",
    "ATE=TRXDISABLE",
    "ATE=TRXENABLE",
    "ATE=MUENABLE",
    "ATE=MUDISABLE",
    "ATE=BFENABLE",
    "ATE=BFDISABLE",
    "ATE=PRECAL-1",
    "ATECHANNEL=6",
    "ATECHANNEL=36:1",
    "ATECHANNEL=42:1:2",
    "ATETXBW=0",
    "ATETXBW=2",
    "ATETXMODE=1,ATETXMCS=5",
    "ATETXMODE=4,ATETXMCS=9,ATEVHTNSS=2",
    "ATETXLEN=1500",
    "ATETXLEN=10",
    "ATETXCNT=0",
    "ATETXCNT=50",
    "ATEPKTTXTIME=5000",
    "ATEPKTTXTIME=0",
    "ATETXANT=1",
    "ATETXANT=0",
    "ATETXANT=1:24",
    "ATERXANT=3",
    "ATEIPG=20",
    "ATEDEQCNT=8",
    "ATEDA=00:11:22:33:44:55",
    "ATESA=00:11:22:33:44:66",
    "ATEMPSLEN=2:100:300,ATEMPSTXCNT=2:5:7,ATEMPSPHY=2:1:1",
    "ATEMPSTXSTART=1",
    "ATEMPSTXSTART=0",
    "ATELOGEN=1",
    "ATELOGDUMP=1",
    "ATELOGDIS=1",
    "ATERXFILTER=1:0:0",
    "ATEMACTRX=6:1",
    "ATEMACTRX=1:0",
    "ATERXSTREAM=1",
    "ATETxBfInit=0",
    "ATETxBfInit=1",
    "ATETxBfGdInit=0",
    "ATEIBfProfileConfig=02:00:00",
    "ATEEBfProfileConfig=02:00:01",
    "ATETxPacketWithBf=01:01:05",
    "ATETxPacketWithBf=00:01:05",
    "ATETXEBF=1",
    "ATEEBFCE=1",
    "ATESTARTTXEXT=1:10:4:8:20:0:1:0:0:1:9:1:1:1",
    "ManualAssoc=mac:00:11:22:33:44:55-type:sta-wtbl:1-ownmac:0-mode:aanac-nss:1",
    "ManualAssoc=mac:00:11:22:33:44:66-type:ap-wtbl:5-ownmac:17-mode:aanac-nss:1",
    "ATESHOW=1",
};

TEST(AteCommands, StationsJoinAfterRandomCommands)
{
    const char *wish = std::getenv("QL_SEED"); // QL_SEED repeats a failed run
    const u32 seed = wish ? u32(std::strtoul(wish, nullptr, 0)) : std::random_device{}();
    SCOPED_TRACE("seed " + std::to_string(seed));
    printf("QL_SEED=%u\n", seed); // printed now, since a fault may end the process
    fflush(stdout);
    std::mt19937 random(seed);
    AteDualBandTestbed testbed;
    testbed.qchip.data->onAir = [](const chip::Sent &, std::span<const u8>) {}; // the sent frames are not recorded
    // If QL_TELL is set, prints each command before it runs. If the process then crashes, the last printed command was
    // running.
    const auto tell = [](const std::string &what) {
        if (std::getenv("QL_TELL"))
            printf("%s\n", what.c_str()), fflush(stdout);
    };
    const std::string devices[] = {"vn0", "vn1", "vn2", "vn3"};
    bool up[] = {true, true, true, true};
    const auto toggle = [&](u32 i) {
        tell(devices[i] + (up[i] ? " down" : " up"));
        EXPECT_EQ(0, up[i] ? testbed.close(devices[i]) : testbed.open(devices[i])) << devices[i];
        up[i] = !up[i];
    };
    for (u32 i = 0; i < 100; i++) {
        const u32 which = random() % 4;
        const char *command = kCommands[i % 10 ? random() % std::size(kCommands) : 0];
        if (random() % 20 == 0) {
            toggle(which);
        } else if (up[which]) {
            tell(devices[which] + " " + command);
            testbed.set(devices[which], command);
        }
        testbed.wait(random() % 20);
    }
    for (u32 i = 0; i < 4; i++)
        if (!up[i])
            toggle(i);
    EXPECT_TRUE(testbed.runCommands(0, "ATE=ATESTOP"));
    for (const u8 band : {0, 1}) {
        const auto &air = testbed.qchip.firmware->asked.bands[band].test;
        EXPECT_TRUE(air.sends && air.hears && !air.vectors && !air.carrier && !air.tone) << int(band);
    }
    testbed.qchip.firmware->refusals.clear(); // the firmware refuses settings that contradict each other
    testbed.expectStationsCanJoin();
}
