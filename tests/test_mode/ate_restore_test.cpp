// After a test, the chip's registers, tables and MAC settings must be as before. Otherwise the access point might not
// receive, answer too late, or send with a wrong power.
#include "tests/test_mode/qa_tool/qa_tool_testbed.h"

#include "platform/chip/mac_tables.h"

#include <sstream>

namespace {

constexpr u32 BAND = 0xBA9D; // placeholder for the band in a list of parameters

struct RadioState {
    std::map<std::string, std::vector<u64>> parts;
    std::vector<u32> registers;
};

template <class... Parts>
std::string join_as_hex(const Parts &...parts)
{
    std::ostringstream text;
    text << std::hex;
    ((text << +parts << ' '), ...);
    return text.str();
}

// True: the register must be restored after a test. Registers for events, rings, counters and commands to the station
// table also change without a test.
bool must_be_restored(u32 offset)
{
    constexpr std::pair<u32, u32> others[] = {
        {0x4234, 0x4238}, {0x4300, 0x4500}, {0x23000, 0x23434}, {0x24800, 0x24C00}};
    return std::none_of(std::begin(others), std::end(others),
                        [=](const auto &range) { return offset >= range.first && offset < range.second; });
}

std::string describe_state_difference(const RadioState &before, const RadioState &now)
{
    std::ostringstream text;
    text << std::hex;
    for (const auto &[what, values] : before.parts)
        if (!now.parts.contains(what))
            text << what << "is gone\n";
    for (const auto &[what, values] : now.parts)
        if (const auto was = before.parts.find(what); was == before.parts.end() || was->second != values) {
            text << what << "became";
            for (const u64 value : values)
                text << ' ' << value;
            text << '\n';
        }
    for (u32 i = 0; i < now.registers.size(); i++)
        if (now.registers[i] != before.registers[i] && must_be_restored(4 * i))
            text << "register " << 4 * i << ": " << before.registers[i] << " became " << now.registers[i] << '\n';
    return text.str();
}

struct RadioStateTestbed : QaToolTestbed {
    RadioState readState()
    {
        wait(100);
        RadioState all;
        const chip::Asked &asked = qchip.firmware->asked;
        const chip::State &state = qchip.state;
        const auto add = [&all](const std::string &what, const auto &...values) { all.parts[what] = {u64(values)...}; };
        for (u8 i = 0; i < 2; i++) {
            const auto &band = asked.bands[i];
            const auto &test = band.test;
            add(join_as_hex("MAC of band", i), test.sends, test.hears, test.vectors, test.for_others, test.only_length,
                test.tone, test.carrier);
            add(join_as_hex("timing of band", i), band.slot_time, band.sifs, band.rifs, band.eifs);
            const chip::Band &tuned = state.bands[i];
            add(join_as_hex("radio of band", i), tuned.on, tuned.control_channel, tuned.central_channel,
                tuned.bandwidth, tuned.tx_streams, tuned.rx_streams);
        }
        for (u32 i = 0; i < asked.queues.size(); i++)
            add(join_as_hex("queue", i), asked.queues[i].aifsn, asked.queues[i].cw_min, asked.queues[i].cw_max,
                asked.queues[i].txop);
        for (const auto &[switched, on] : asked.power)
            add(join_as_hex("power rule", switched.first, switched.second), on);
        for (const auto &[at, value] : asked.rf_registers)
            add(join_as_hex("RF register", at.first, at.second), value);
        for (u32 i = 0; i < state.own_macs.size(); i++)
            if (const chip::OwnMac &own = state.own_macs[i]; own.active)
                add(join_as_hex("own-MAC", i), own.band, own.address[5]);
        for (u32 i = 0; i < state.bsses.size(); i++)
            if (const chip::Bss &bss = state.bsses[i]; bss.active)
                add(join_as_hex("BSS", i), bss.own_mac, bss.bssid[5]);
        for (u32 station = 0; station < 128; station++)
            for (u32 word = 0; word < 9; word++)
                all.parts[join_as_hex("station", station)].push_back(qchip.mac->wtbl(station, word));
        for (u32 at = 0; at < 0x40000; at += 4)
            all.registers.push_back(qchip.peek(at));
        for (const u32 at : {0x810600CCu, 0x810600D0u, 0x810600D4u, 0x810600DCu, 0x810600E0u, 0x810600E4u, 0x81021234u,
                             0x81021238u, 0x82070280u})
            add(join_as_hex("register", at), qchip.peekAt(at));
        return all;
    }
};

constexpr const char *kTypedCommands[] = {
    // # is replaced by the number of the band
    "ATE=TRXDISABLE",
    "ATE=TXSTREAM,ATE=RXSTREAM",
    "ATETXCNT=0,ATE=TXFRAME",
    "ATETXCNT=0,ATE=TXFRAMESKB",
    "ATE=RXFRAME",
    "ATE=TXCONT",
    "ATE=TXCARR",
    "ATETXANT=1:0,ATE=TXCARR",
    "ATE=TXCARRSUPP",
    "ATE=BFENABLE",
    "ATECHANNEL=11",
    "ATECHANNEL=100:1",
    "ATETXBW=1",
    "ATESTARTTXEXT=#:10:1:7:20:0:1:0:0:1:9:1:1:1",
    "ATEMPSLEN=2:100:200,ATEMPSTXCNT=2:5:1000000,ATEMPSTXPWR=2:10:20,ATEMPSTXSTART=1",
    "ATETXSTREAM=1",
    "ATERXSTREAM=1",
    "ATETXMODE=1,ATETXMCS=5,ATETXANT=1,ATE=TXFRAME",
    "ATETXMODE=2,ATETXMCS=32,ATE=TXFRAME",
    "ATERXANT=1",
    "ATEIPG=20",
    "ATETXFREQOFFSET=60",
    "ATETXMODE=4,ATETXMCS=9,ATETXBW=2,ATEVHTNSS=1,ATEPKTTXTIME=5000,ATETXCNT=9,ATE=TXFRAME",
    "ATESINGLESKU=1",
    "ATEPowerPercent=1,ATEPowerDropLevel=50",
    "ATEBFBackoff=1",
    "ATETempComp=0",
    "ATETSSI=0",
    "ATETXPOWERCTRL=0",
    "ATEMACTRX=6:1",
    "ATEMACTRX=1:0,ATEMACTRX=2:0",
    "ATERXFILTER=1:0:0",
    "ATEDA=00:11:22:33:44:55",
    "ATESA=00:11:22:33:44:66",
    "ATETXPOW0=5,ATETXPOW1=5,ATETXPOW2=5,ATETXPOW3=5",
    "ATETXBF=3,ATETXCNT=3,ATE=TXFRAME",
    "ATETXEBF=1",
    "ATETxBfInit=0",
    "ATETxBfGdInit=0",
    "ATETxBfInit=0,ATEIBfProfileConfig=02:00:00",
    "ATETxBfInit=1,ATEEBfProfileConfig=02:00:01",
    "ATETxPacketWithBf=01:01:05",
    "ManualAssoc=mac:00:11:22:33:44:55-type:sta-wtbl:5-nss:1",
};

struct Request {
    u16 id;
    std::vector<u32> parameters;
    u16 next = 0; // id of another request that follows with the same parameters, or 0
};
const Request kQaRequests[] = {
    {0x1002, {1'000'000, 100 << 16}},
    {0x1006, {}},
    {0x100C, {1 << 16}},
    {0x100D, {20}},
    {0x100E, {5 << 16}},
    {0x1011, {5, BAND, 6, 0, 0}},
    {0x1014, {1}},
    {0x1015, {BAND, 1, 1, 1}},
    {0x1100, {11}},
    {0x1107, {60}},
    {0x1109, {0, BAND}},
    {0x110B, {1}},
    {0x1200, {}},
    {0x130E, {0, 0, BAND}},
    {0x130E, {1, 0, BAND}},
    {0x130E, {3, 0, BAND}},
    {0x130E, {5, 0, BAND}},
    {0x1310, {BAND, 1, 0, 0, 0, 0, 0, BAND, 1, 1}},
    {0x1311, {BAND, 1, 1, 1, 0, 6, 7, 6, 3}},
    {0x1312, {BAND, 1, 100}},
    {0x1501, {1, 0, 6, 7, 0}},
    {0x1504, {0, BAND}},
    {0x1505, {0, BAND}},
    {0x1509, {3, 0}},
    {0x1521, {50, 50}},
    {0x152E, {BAND, 0}},
    {0x1532, {BAND, 5, 0x02121314, 0x15160000}},
    {0x1532, {BAND, BAND, 0x02121314, 0x15160000}, 0x1531}, // the second request creates a BSS with this MAC address
    {0x155A, {0, 3, 0, 2, 5, 1, 4, 9, 24, 1, 0x02121314, 0x15160000}},
    {0x1600, {1, 10, BAND, 42, 0, 2, 2, 0, 0, 1, 0}},
    {0x1600, {3, 13, BAND, 1000, 1, 7, 20, 0, 0, 0, 0, 1, 20, 0, 1, 1}},
    {0x1600, {4, 3, BAND, 0x02121314, 0x15160000, 3}},
};

} // namespace

// The firmware keeps what a test has switched, such as a correction of the transmit power, until the card opens again.
TEST(AteMode, FirmwareSwitchesLastUntilNextOpen)
{
    constexpr u8 by_temperature = 2;
    AteTestbed card;
    const bool &corrects = card.radio_of_band(0).test.corrects[by_temperature];
    for (const char *command : {"ATE=ATESTART", "ATETempComp=0", "ATE=ATESTOP", "ATE=ATESTART", "ATE=ATESTOP"})
        ASSERT_EQ(0, card.set("vn0", command)) << command;
    card.wait(10);
    EXPECT_FALSE(corrects);
    EXPECT_EQ(0, card.close("vn0"));
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_TRUE(corrects);
}

TEST(AteMode, StopRestoresRegistersAndFirmwareState)
{
    RadioStateTestbed radio;
    ASSERT_TRUE(radio.runCommands(0, "ATE=ATESTART"));
    ASSERT_TRUE(radio.runCommands(0, "ATE=ATESTOP"));
    radio.wait(1000); // by now, the periodic work counts airtime
    const RadioState before = radio.readState();
    const auto test = [&](const std::string &what, const auto &on_band) {
        ASSERT_TRUE(radio.runCommands(0, "ATE=ATESTART")) << what;
        on_band(0);
        on_band(1);
        ASSERT_TRUE(radio.runCommands(0, "ATE=ATESTOP")) << what;
        EXPECT_EQ("", describe_state_difference(before, radio.readState())) << what;
    };
    for (const std::string typed : kTypedCommands)
        test(typed, [&](u8 band) {
            std::string commands = typed;
            std::replace(commands.begin(), commands.end(), '#', char('0' + band));
            EXPECT_TRUE(radio.runCommands(band, commands)) << commands << " on " << int(band);
        });
    for (const Request &request : kQaRequests)
        test(join_as_hex(request.id, request.parameters.empty() ? 0 : request.parameters[0]), [&](u8 band) {
            std::vector<u32> parameters = request.parameters;
            std::replace(parameters.begin(), parameters.end(), BAND, u32(band));
            QaTool &tool = band ? radio.second : radio.tool;
            EXPECT_EQ(0, tool.sendRequest(request.id, parameters).status) << std::hex << request.id;
            EXPECT_TRUE(!request.next || tool.sendRequest(request.next, parameters).status == 0);
        });
    radio.expectStationsCanJoin();
}
