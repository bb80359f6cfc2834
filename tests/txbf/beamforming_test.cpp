// Which stations receive beamformed frames, and which beamforming records the firmware gets.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"
#include "ql_wifi/txbf/pfmu.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u8 BF_ACTION = 0x1E, STATION_RECORD = 0x25;

struct BeamformingTestbed : Testbed {
    explicit BeamformingTestbed(const std::string &more = "ETxBfEnCond=1\n")
        : Testbed("SSID=ci\nWirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=1\n" + more + "VHT_BW=1\n")
    {
    }
    // Returns fields of the station's beamforming record in the firmware: {explicit, MU-MIMO, columns, rows, memory,
    // time-out, rate of NDPs}.
    std::vector<int> beamformingRecord(const Station &station)
    {
        const u8 wcid = u8(MacTableLookup(pAd, station.address().data())->wcid);
        const chip::Block &record = qchip.firmware->asked.profiles[{0xFF, wcid}];
        std::vector<int> values;
        for (const u32 at : {3, 2, 9, 10, 12, 26, 6})
            values.push_back(at < record.size() ? record[at] : -1);
        return values;
    }
    std::string lastBfCommand() // the last beamforming command, as hexadecimal digits
    {
        std::string text;
        char two[4];
        for (u8 byte : qchip.firmware->last[chip::Firmware::id(0xED, BF_ACTION)]) {
            std::snprintf(two, sizeof two, "%02x ", byte);
            text += two;
        }
        return text;
    }
};

// VHT capabilities: SU beamformer and beamformee, MU beamformee, four antennas
constexpr u32 BEAMFORMEE = 3u << 11 | 3u << 13 | 3u << 16 | 1u << 20;

air::Bytes vht(u32 beamforming, u16 map)
{
    const u32 info = 0x0F800032 | beamforming;
    return {
        u8(info), u8(info >> 8), u8(info >> 16), u8(info >> 24), u8(map), u8(map >> 8), 0, 0, u8(map), u8(map >> 8), 0,
        0};
}

} // namespace

TEST(Beamforming, StationRecordMatchesCapabilitiesOfBothSides)
{
    const struct {
        const char *profile;
        u32 beamforming;
        u16 map;
        std::vector<int> beamformingRecord;
    } cases[] = {
        {"ETxBfEnCond=1\nMUTxRxEnable=3\n", BEAMFORMEE, 0xFFFA, {1, 1, 1, 3, 10, 24, 7}},
        {"ETxBfEnCond=1\nMUTxRxEnable=3\n", BEAMFORMEE, 0xFFAA, {1, 1, 3, 3, 0, 24, 7}},
        {"ETxBfEnCond=1\n", 0, 0xFFFA, {0, 0, 1, 3, 10, 24, 0}},
        {"ETxBfEnCond=0\nITxBfEn=1\n", BEAMFORMEE, 0xFFFE, {0, 0, 0, 3, 6, 24, 0}},
        {"ETxBfEnCond=0\nITxBfEn=1\nVHT_BW=0\n", BEAMFORMEE, 0xFFFE, {0, 0, 0, 3, 3, 72, 0}},
    };
    for (const auto &c : cases) {
        BeamformingTestbed testbed(c.profile);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        phone.behaviour.vht = vht(c.beamforming, c.map);
        ASSERT_TRUE(phone.join("ci"));
        EXPECT_EQ(c.beamformingRecord, testbed.beamformingRecord(phone)) << c.profile;
    }
}

TEST(Beamforming, HtStationIsSoundedOnlyWithCompressedFeedback)
{
    constexpr u32 takes_ndps = 1u << 3, compressed = 2u << 15, two_antennas = 1u << 23;
    const struct {
        const char *profile;
        u32 beamforming;
        u8 sends; // TX MCS set of the HT capabilities; 0: same as the RX MCS set
        std::vector<int> beamformingRecord;
    } cases[] = {
        {"ETxBfEnCond=1\n", takes_ndps | compressed | two_antennas, 0, {1, 0, 1, 1, 5, 24, 8}},
        {"ETxBfEnCond=1\n", compressed | two_antennas, 0, {0, 0, 1, 3, 5, 24, 0}},
        {"ETxBfEnCond=1\nETxBfNoncompress=1\n", takes_ndps | compressed | two_antennas, 0, {0, 0, 1, 3, 5, 24, 0}},
        {"ETxBfEnCond=1\n", 0, 0x03, {0, 0, 0, 3, 3, 72, 0}},
    };
    for (const auto &c : cases) {
        BeamformingTestbed testbed(c.profile);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        phone.behaviour.vht.clear();
        phone.behaviour.ht[3 + 12] = c.sends;
        for (u32 i = 0; i < 4; i++)
            phone.behaviour.ht[21 + i] = u8(c.beamforming >> 8 * i);
        ASSERT_TRUE(phone.join("ci"));
        EXPECT_EQ(c.beamformingRecord, testbed.beamformingRecord(phone)) << c.profile << c.beamforming;
    }
}

TEST(Beamforming, OperatingModeNotificationChangesSoundingWidth)
{
    BeamformingTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    phone.behaviour.vht = vht(BEAMFORMEE, 0xFFFA);
    ASSERT_TRUE(phone.join("ci"));
    const auto width = [&] {
        testbed.wait(100);
        const u8 wcid = u8(MacTableLookup(testbed.pAd, phone.address().data())->wcid);
        return +testbed.qchip.firmware->asked.profiles[{0xFF, wcid}].at(11);
    };
    EXPECT_EQ(BW_80, width());
    phone.action({21, 2, 0x10});
    EXPECT_EQ(BW_20, width());
    chip::Firmware &firmware = *testbed.qchip.firmware;
    firmware.watcher = [&, beams = 0](const chip::Command &command) mutable {
        constexpr u16 beam = 4;
        if (command.ext == STATION_RECORD && command.half(8) == beam && !beams++)
            firmware.setReplyQuirk(STATION_RECORD, {.times = 1, .status = 1});
    };
    phone.action({21, 2, 0x12});
    EXPECT_EQ(BW_80, width()) << "the firmware refused it once";
    EXPECT_EQ(0, testbed.set("vn0", "VhtBw=0"));
    EXPECT_EQ(BW_40, width());
}

TEST(Beamforming, ReleasingStationRecordRemovesProfile)
{
    BeamformingTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    phone.behaviour.vht = vht(BEAMFORMEE, 0xFFFA);
    ASSERT_TRUE(phone.join("ci"));
    const MAC_TABLE_ENTRY &entry = *MacTableLookup(testbed.pAd, phone.address().data());
    EXPECT_EQ(TRUE, ql_AsicBfStaRecRelease(testbed.pAd, entry.wdev->bss_info_argument.BssIndex, u8(entry.wcid)));
    chip::Block nothing(32);
    nothing.half(0, PFMU_ID_NONE);
    EXPECT_EQ(nothing, (testbed.qchip.firmware->asked.profiles[{0xFF, u8(entry.wcid)}]));
}

TEST(Beamforming, ValidCommandsAreSentAndInvalidOnesFail)
{
    BeamformingTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_NE(0, testbed.set("vn0", "ETxBfEnCond=1")) << "nobody is there";
    Station &phone = testbed.station("phone");
    phone.behaviour.vht = vht(BEAMFORMEE, 0xFFFA);
    ASSERT_TRUE(phone.join("ci"));
    const std::pair<const char *, std::string> taken[] = {
        {"ETxBfEnCond=1", "02 01 01 00 01 00 "},
        {"ETxBfEnCond=0", "02 01 00 00 00 00 "},
        {"TxBfTxApply=01:01:00:01:00", "02 01 01 00 01 00 "},
        {"TriggerSounding=02:01:05:01:00:00:00", "01 "},
        {"StopSounding=1", "00 "},
        {"StaRecBfRead=1", "0d 01 "},
        {"TxBfProfileTagRead=05:01", "05 05 01 "},
        {"TxBfProfileDataRead=05:01:01:20", "07 05 01 "},
        {"TxBfProfilePnRead=5", "09 05 "},
    };
    for (const auto &[text, bytes] : taken) {
        EXPECT_EQ(0, testbed.set("vn0", text)) << text;
        testbed.wait(1);
        EXPECT_EQ(bytes, testbed.lastBfCommand().substr(0, bytes.size())) << text;
    }
    for (const char *text :
         {"TxBfTxApply=1:1:0:1:0", "TxBfTxApply=01:01:00:01:0g", "TxBfProfileTagRead=00:::", "ETxBfGrouping=1",
          "ETxBfNoncompress=2", "ITxBfDivCal=1", "StaRecCmmUpdate=ff:00:01:02:03:04:05:06:07", "TxBfProfileTagSnr=1"})
        EXPECT_NE(0, testbed.set("vn0", text)) << text;
    EXPECT_EQ(0, testbed.set("vn0", "VhtNDPA=00:11:22:33:44:55-1"));
    EXPECT_EQ(0, testbed.set("vn0", "TxBfProfileTagHelp=1"));

    // If the firmware refuses a beamforming record, the station stays connected.
    testbed.qchip.firmware->setReplyQuirk(STATION_RECORD, {.times = 1, .status = 1});
    EXPECT_NE(
        0, testbed.set("vn0", "StaRecBfUpdate=01:00:02:00:01:09:00:09:04:01:03:02:00:0a:05:00:00:00:00:00:00:00:00"));
    testbed.stack("vn0").send(phone.address(), "still here");
    EXPECT_EQ(Texts{"still here"}, phone.receivedMessages());
    testbed.qchip.firmware->refusals.clear();
}

// Only one band at a time can use the beamforming engine. Stations of the other band have no beamforming profile there,
// so the driver must not enable beamforming for them.
TEST(Beamforming, IsEnabledOnlyOnBandWithBeamformingEngine)
{
    Testbed testbed(
        "SSID1=two\nSSID2=five\nBssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nCountryRegionABand=7\n"
        "ETxBfEnCond=1\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    Station &printer = testbed.station("printer"), &phone = testbed.station("phone");
    ASSERT_TRUE(printer.join("two"));
    EXPECT_NE(0, testbed.set("vn0", "ETxBfEnCond=1")) << "nobody is there who can";
    ASSERT_TRUE(phone.join("five"));
    EXPECT_EQ(0, testbed.set("vn0", "ETxBfEnCond=1"));
}

TEST(Beamforming, StaRecCommandChangesStationAddress)
{
    BeamformingTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    const MAC_TABLE_ENTRY *entry = MacTableLookup(testbed.pAd, phone.address().data());
    const u8 other[] = {2, 0, 0, 0, 0, 0x77};
    EXPECT_EQ(0, testbed.set("vn0", "StaRecCmmUpdate=01:00:01:02:00:00:00:00:77"));
    EXPECT_EQ(entry, MacTableLookup(testbed.pAd, other));
    EXPECT_EQ(nullptr, MacTableLookup(testbed.pAd, phone.address().data()));

    // After closing vn0, the station's entry can be used again, and the lists of the station table are intact.
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_EQ(nullptr, MacTableLookup(testbed.pAd, other));
    for (const char *text : {"StaRecCmmUpdate=30:00:01:02:00:00:00:00:78", "BssInfoUpdate=ff:ff:02:00:00:00:00:78",
                             "DevInfoUpdate=ff:02:00:00:00:00:78:ff",
                             "StaRecBfUpdate=30:00:02:00:01:09:00:09:04:01:03:02:00:0a:05:00:00:00:00:00:00:00:00"})
        testbed.set("vn0", text); // these stations and BSSs don't exist: any result is fine
    testbed.qchip.firmware->refusals.clear();
    testbed.stack("vn0").send(phone.address(), "still here");
    EXPECT_EQ(Texts{"still here"}, phone.receivedMessages());
}

TEST(Beamforming, ProfileTagCommandsSetTheirBitFields)
{
    BeamformingTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ(
        0, testbed.set("vn0",
                       "TxBfProfileTagPfmuIdx=200,TxBfProfileTagBw=5,TxBfProfileTagMemAlloc=01:02:03:3f:05:06:07:08"));
    const PFMU_PROFILE_TAG1 &tag = testbed.pAd->rPfmuTag1;
    EXPECT_EQ(72u | 1 << 8 | 1 << 15 | 2 << 18 | 3 << 24 | 0x1Fu << 27, tag.dw[0]);
    EXPECT_EQ(1u | 5 << 1 | 6 << 4 | 7 << 10 | 8 << 13, tag.dw[1]);
    EXPECT_EQ(0, testbed.set("vn0", "TxBfProfileTagMcsThrd=01:02:03:04:05:06,TxBfProfileTagWrite=7"));
    EXPECT_EQ(1u << 24 | 2u << 28, testbed.pAd->rPfmuTag2.dw[0]);

    // The firmware reports both tags of a profile. They replace the tags that the commands above have edited, also the
    // second tag, which is not printed.
    chip::Block tags(8 + 28);
    tags.byte(0, 16).word(8, 0x11).word(24, 0x22);
    testbed.qchip.firmware->report(0x35, tags);
    testbed.wait(1);
    EXPECT_EQ(0x11u, tag.dw[0]);
    EXPECT_EQ(0x22u, testbed.pAd->rPfmuTag2.dw[0]);

    u8 from[1280] = {}, to[512];
    for (u32 i = 0; i < 64; i++)
        for (u32 value = 0; value < 5; value++)
            from[20 * i + 4 * value + 3] = u8(value ? 10 * value * value : i);
    TxBfProfileDataFormatTranslate(testbed.pAd, from, to);
    EXPECT_EQ((std::vector<u8>{224, 0, 150, 0, 120, 0, 70, 0}), std::vector<u8>(to, to + 8));
    EXPECT_EQ(0, to[8 * 32]);
}
