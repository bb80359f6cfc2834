// Beamforming requests of the factory's tool. Each answer must contain what was requested, even if other reports of the
// firmware arrive meanwhile.
#include "tests/test_mode/qa_tool/qa_tool_testbed.h"

#include "ql_wifi/os/linux/log.h"

namespace {

constexpr u8 REPORT = 0x35, PROFILES = 0x1E;

struct QaBeamforming : QaToolTestbed, testing::Test {
    QaBeamforming() { EXPECT_EQ(0, tool.sendRequest(0x1000).status); }
    ~QaBeamforming() override { endTest(); }

    // Makes the firmware send a report that the driver has not requested.
    void sendFirmwareReport(u8 kind, u8 status, u8 subcarrier = 0, u32 size = 52)
    {
        std::vector<u8> payload(size, kind);
        payload[1] = payload[3] = 0;
        payload[2] = subcarrier;
        payload[4] = status;
        qchip.firmware->report(REPORT, payload);
        wait(1);
    }
    void writeSubcarrierAngle(u32 subcarrier, u32 angle) // writes the angle of a subcarrier in profile 5
    {
        std::vector<u32> values(18, 1);
        values[0] = 5, values[1] = subcarrier, values[2] = angle;
        EXPECT_EQ(0, tool.sendRequest(0x1555, values).status);
    }
    void setProfileTag(u16 id, u32 value) { EXPECT_EQ(0, tool.sendRequest(id, {value}).status) << std::hex << id; }
};

} // namespace

TEST_F(QaBeamforming, ProfileTagReadsBackAsWritten)
{
    setProfileTag(0x1541, 5);
    setProfileTag(0x1543, 2);
    EXPECT_EQ(0, tool.sendRequest(0x1547, {0x11, 0x22, 0x33, 0x44}).status);
    setProfileTag(0x1549, 9);
    setProfileTag(0x1550, 5);
    const QaTool::Answer both = tool.sendRequest(0x1551, {5, 1}), one = tool.sendRequest(0x1551, {5, 0});
    EXPECT_EQ(std::tuple(28u, 16u), std::tuple(both.values.size(), one.values.size()));
    EXPECT_EQ(5u, both.word(0) & 0x7F);
    EXPECT_EQ(0x44332211u, both.word(2));
    EXPECT_EQ(9u, both.word(4) >> 15 & 0x1F);
}

// The firmware's command has one byte for the row. A larger number, cut to one byte, would select another row.
TEST_F(QaBeamforming, ProfileMemoryRowAbove255IsRefused)
{
    const auto written = [this] {
        setProfileTag(0x1550, 5);
        return tool.sendRequest(0x1551, {5, 1}).values;
    };
    EXPECT_EQ(0, tool.sendRequest(0x1545, {0, 1, 0, 2, 0, 3, 0, 4}).status);
    const std::vector<u8> before = written();
    EXPECT_EQ(1, tool.sendRequest(0x1545, {0x101, 1, 0, 2, 0, 3, 0, 4}).status);
    EXPECT_EQ(before, written());
}

TEST_F(QaBeamforming, UnrequestedReportIsIgnored)
{
    writeSubcarrierAngle(0x121, 0x77);
    // starts the RF test mode, in which the firmware may also report captured samples
    EXPECT_EQ(0, tool.sendRequest(0x1509, {1, 0}).status);
    u32 requests = 0;
    qchip.firmware->watcher = [&](const chip::Command &command) {
        if (command.ext != PROFILES)
            return;
        requests++;
        qchip.firmware->report(0x04, chip::Block(32).word(0, 12).word(4, 24));
        for (const u8 kind : {16, 17}) // 16: tags of a beamforming profile, 17: its data for subcarrier 0x1111
            qchip.firmware->report(REPORT, chip::Block(52, kind));
    };
    const QaTool::Answer data = tool.sendRequest(0x1554, {5, 1, 0x121, 0x121});
    qchip.firmware->watcher = nullptr;
    EXPECT_EQ(1u, requests);
    EXPECT_EQ(std::tuple(24u, 0x77u), std::tuple(data.values.size(), data.word(1) & 0x1FF));
    EXPECT_EQ(0, tool.sendRequest(0x1509, {0, 0}).status);
}

TEST_F(QaBeamforming, RefusedTagRequestReturnsNoValues)
{
    refuseNextCommand(PROFILES);
    const QaTool::Answer none = tool.sendRequest(0x1551, {5, 1});
    EXPECT_EQ(std::tuple(1, 0u), std::tuple(none.status, none.values.size()));
}

// The first word of the answer is the number of requested subcarriers. The length of the answer shows how many
// subcarriers were read.
TEST_F(QaBeamforming, ProfileDataEndsAtTheFirstRefusedSubcarrier)
{
    for (u32 subcarrier = 0x120; subcarrier <= 0x122; subcarrier++)
        writeSubcarrierAngle(subcarrier, subcarrier & 0xFF);
    const auto data = [this] { return tool.sendRequest(0x1554, {5, 1, 0x120, 0x122}); };
    const QaTool::Answer all = data();
    EXPECT_EQ(std::tuple(64ul, 3u, 0x22u), std::tuple(all.values.size(), all.word(0), all.word(11) & 0x1FF));
    u32 requests = 0;
    qchip.firmware->watcher = [&](const chip::Command &command) {
        if (command.ext == PROFILES && ++requests == 2)
            refuseNextCommand(PROFILES);
    };
    const QaTool::Answer some = data();
    qchip.firmware->watcher = nullptr;
    EXPECT_EQ(std::tuple(24ul, 3u, 0x20u), std::tuple(some.values.size(), some.word(0), some.word(1) & 0x1FF));
    EXPECT_EQ(0x22u, tool.sendRequest(0x1554, {5, 1, 0x122, 0x122}).word(1) & 0x1FF)
        << "the next request has its own answer";
}

TEST_F(QaBeamforming, ProfileDataRequestRestoresTheLogLevel)
{
    DebugLevel = LOG_ERROR;
    EXPECT_EQ(0, tool.sendRequest(0x1554, {5, 1, 0x120, 0x122}).status);
    EXPECT_EQ(u32(LOG_ERROR), DebugLevel);
}

TEST_F(QaBeamforming, ExtendedCommandReadsSubcarrierData)
{
    writeSubcarrierAngle(0x21, 0x77);
    const QaTool::Answer low = tool.sendRequest(0x1600, {11, 5, 0x21});
    EXPECT_EQ(std::tuple(0, 24ul, 0x77), std::tuple(low.status, low.values.size(), int(low.values.at(4))));
    refuseNextCommand(PROFILES);
    EXPECT_EQ(1, tool.sendRequest(0x1600, {11, 5, 0x21}).status);
}

TEST_F(QaBeamforming, PhaseCalibrationResultIsReturnedOnce)
{
    const auto result = [this] { return tool.sendRequest(0x1600, {9, 0x77777777, 0x66666666}); };
    EXPECT_EQ(std::tuple(0, 8u), std::tuple(result().status, result().values.size()));
    sendFirmwareReport(21, 1);
    EXPECT_NE(9u, result().word(0)) << "nobody asked for it";
    refuseNextCommand(PROFILES); // the firmware doesn't measure: the test sends the reports itself
    EXPECT_EQ(0, tool.sendRequest(0x1600, {8, 13, 1, 0, 0, 1, 1}).status);
    for (const u8 status : {2, 1}) { // 2: in progress, 1: passed
        sendFirmwareReport(21, status);
        const QaTool::Answer told = result();
        EXPECT_EQ((std::pair{9u, u32(status)}), (std::pair{told.word(0), told.word(1)}));
    }
    EXPECT_NE(9u, result().word(0));
    EXPECT_EQ(0u, band().Mode & ATE_MODE_BIT_IBF_PENDING);
}

TEST_F(QaBeamforming, OnlyValidCalibrationStepsSucceed)
{
    const auto step = [this](u32 action, std::vector<u32> values = {}) {
        values.insert(values.begin(), {8, action});
        return tool.sendRequest(0x1600, values).status;
    };
    EXPECT_EQ(0, step(1, {0}));
    EXPECT_EQ(0, step(2, {36, 1}));
    EXPECT_EQ(36, qchip.state.bands[0].control_channel);
    EXPECT_EQ(1, step(3, {99})) << "no such rate";
    EXPECT_EQ(0, step(3, {0}));
    EXPECT_EQ(0, step(4, {20}));
    EXPECT_EQ(0, step(5, {15}));
    EXPECT_EQ(0, step(6));
    EXPECT_TRUE(band().Mode & ATE_MODE_BIT_RXFRAME);
    EXPECT_EQ(0, step(7, {1}));
    EXPECT_EQ(0, step(8, {0}));
    EXPECT_EQ(0, step(9, {1, 0, 1, 0, 0}));
    EXPECT_EQ(0, step(11, {2, 0, 0}));
    EXPECT_EQ(0, step(12, {2, 0, 1}));
    EXPECT_EQ(0, step(10, {1, 1, 5, 7}));
    EXPECT_EQ(0, step(15));
    EXPECT_EQ(1, step(14, {0x100}));
    EXPECT_EQ(0, tool.sendRequest(0x1600, {10, 2, 5, 0, 0, 1, 0, 1, 0, 1, 0, 1}).status);
    EXPECT_EQ(1, tool.sendRequest(0x1600, {10, 0x1000}).status);
    EXPECT_EQ(0, tool.send(0x1600, toBigEndianBytes({12, 2, 0, 0, 0, 0}) + std::vector<u8>(1280, 3)).status);
    EXPECT_EQ(0, tool.sendRequest(0x1553, {1, 0, 2, 0, 1, 0, 0, 0, 2, 0, 1}).status);
    EXPECT_EQ(0, tool.sendRequest(0x1556, {2, 0, 1, 1, 0, 0, 0, 0}).status);
    EXPECT_EQ(0, tool.sendRequest(0x1557).status);
    EXPECT_EQ(0, tool.sendRequest(0x1559, {1, 0, 1, 0}).status);
    EXPECT_EQ(1, band(1).ETxBf);
}
