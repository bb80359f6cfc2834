// Private commands that capture I/Q samples in the chip's memory, write this memory to text files, or test the
// receiver.
#include "ql_wifi/embedded/common/commands/spectrum_cfg.h"

#include "tests/fixtures/one_card.h"

#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/os/linux/time.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

struct IqCaptureCommands : testing::Test, OneCard {
    explicit IqCaptureCommands(const char *profile = "") : OneCard({.profile = profile}) { EXPECT_EQ(0, open("vn0")); }

    static constexpr u32 NODE = 0x10C04, STOP = 0x810C00B4;
    std::string captureFilePath(const std::string &name) const { return root + "/tmp/" + name + ".txt"; }
    // Returns the number of lines in a capture file, and line number "wanted", counted from 0.
    std::pair<u32, std::string> readLineCountAndLine(const std::string &name, u32 wanted = 0) const
    {
        std::ifstream in(captureFilePath(name));
        std::string line, found;
        u32 lines = 0;
        for (; std::getline(in, line); lines++)
            if (lines == wanted)
                found = line;
        return {lines, found};
    }
    // Returns the newest payload of this command in hexadecimal, up to its last byte that is not zero.
    std::string takeLastPayload(u8 ext)
    {
        kernel.run(1000);
        chip::Block payload = qchip.firmware->last[chip::Firmware::id(CMD_ID_EXT_CMD, ext)];
        qchip.firmware->last.clear();
        while (!payload.empty() && payload.back() == 0)
            payload.pop_back();
        std::string text;
        for (const u8 byte : payload) {
            char hex[3];
            snprintf(hex, sizeof hex, "%02x", byte);
            text += hex;
        }
        return text;
    }
};
using Lines = std::pair<u32, std::string>;

TEST_F(IqCaptureCommands, OnlyValidArgumentsReachTheFirmware)
{
    const struct {
        const char *command;
        bool taken;
        u8 ext;
        const char *payload;
    } cases[] = {
        {"Icap_WifiSpec_Switch=4", true, EXT_CMD_ID_RF_TEST, "0000000004"},
        {"Icap_WifiSpec_Switch=3", true, EXT_CMD_ID_RF_TEST, ""},
        {"Icap_WifiSpec_Param=1:0:2", true, EXT_CMD_ID_RF_TEST, "010000000b000000010000000000000002"},
        // The MAC address is sent as two words. Bit 16 of the second word says that there is an address. Band and width
        // follow.
        {"Icap_WifiSpec_Param=1:0:0:300B:0:0:102:ffffffff:0a0b0c0d0e0f:1:7", true, EXT_CMD_ID_WIFI_SPECTRUM,
         "00000000010000000000000000000000"
         "0b3000000000000000000000ffffffff"
         "0a0b0c0d0e0f01000100000002"},
        {"Icap_WifiSpec_Param=1:0:0:300B:0:0:0:0:0a0b0c0d0e:1", false, EXT_CMD_ID_WIFI_SPECTRUM, ""},
        {"IRR_ADC=8:5180:2:3:1:5:6:7", true, EXT_CMD_ID_RF_TEST, "010000000d0000003c140000030203010506"},
        {"IRR_RxGain=1:2:1:3", true, EXT_CMD_ID_RF_TEST, "010000000e00000001020103"},
        {"IRR_TTG=6:5:5180", true, EXT_CMD_ID_RF_TEST, "010000000f0000003c1400000500000006"},
        {"IRR_TTGOnOff=1:1:4", true, EXT_CMD_ID_RF_TEST, "0100000010000000010102"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(c.taken, set("vn0", c.command) == 0) << c.command;
        EXPECT_EQ(c.payload, takeLastPayload(c.ext)) << c.command;
    }
    qchip.firmware->setReplyQuirk(EXT_CMD_ID_RF_TEST, {.times = 1, .mute = true});
    EXPECT_NE(0, set("vn0", "IRR_TTGOnOff=1"));
}

TEST_F(IqCaptureCommands, RawSamplesAreWrittenToAFile)
{
    qchip.pokeAt(0x100004, 0xABCD);
    qchip.pokeAt(0x15FFFC, 7);
    EXPECT_EQ(0, set("vn0", "Icap_WifiSpec_Sysram=0"));
    EXPECT_EQ((Lines{98304, "0x00100004 = 0x0000abcd"}), readLineCountAndLine("RBISTRawDataDump", 1));
    EXPECT_EQ((Lines{98304, "0x0015fffc = 0x00000007"}), readLineCountAndLine("RBISTRawDataDump", 98303));
}

// A sample of all four receive paths has 96 bits, in three words from different memory banks. The test fills the second
// sample: the second word of bank 0, of bank 4 and of bank 8.
TEST_F(IqCaptureCommands, IqSamplesAreSplitByReceiveChain)
{
    qchip.pokeAt(0x100020, 0x80000000 | 0x3FF << 10 | 5); // receive path 0: I is -1, Q is 5
    qchip.pokeAt(0x100030, 0x12345678);
    qchip.pokeAt(0x140010, 0xFFFFF << 12);
    qchip.pokeAt(0x100040, 9); // this word is behind the end of the capture
    qchip.pokeAt(STOP, 0x100004);
    const struct {
        u32 node;
        const char *ways[4];
    } nodes[] = {
        {6, {"-001\t+005", "+482\t+000", "+141\t+086", "-064\t+001"}},
        {8, {"+255\t-1019", "+1383\t-1920", "+001\t+564", "-001\t-016"}},
        {5, {"+000\t+000", "+000\t+000", "+000\t+000", "+000\t+000"}},
    };
    for (const auto &n : nodes) {
        qchip.poke(NODE, n.node);
        EXPECT_EQ(0, set("vn0", "Icap_WifiSpec_Sysram=1"));
        for (u32 way = 0; way < 4; way++) {
            const std::string number = std::to_string(way);
            EXPECT_EQ((Lines{32768, n.ways[way]}), readLineCountAndLine("IcapI_" + number + "Q_" + number + "Dump", 1))
                << n.node;
        }
    }
    EXPECT_EQ((Lines{32768, "0x12345678"}), readLineCountAndLine("IcapRearrangeForStopAddr_Bank4_7Data", 1));
    EXPECT_EQ((Lines{32768, "0x00000000"}), readLineCountAndLine("IcapRearrangeForStopAddr_Bank0_3Data", 2));
}

TEST_F(IqCaptureCommands, IqSamplesAreWrittenWithGainIndexes)
{
    qchip.pokeAt(0x140010, 2u << 28 | 9 << 24 | 0x801 << 12 | 0x7FF);
    const struct {
        u32 node, lines;
        const char *sample, *gains;
    } nodes[] = {
        {0x200C, 32768, "-2047\t+2047", "+002\t+009"}, {11, 32768, "+005\t-001", "+002\t+009"}, {6, 0, "", ""}};
    for (const auto &n : nodes) {
        qchip.poke(NODE, n.node);
        EXPECT_EQ(0, set("vn0", "Icap_WifiSpec_Sysram=2"));
        EXPECT_EQ((Lines{32768, "0x298017ff"}), readLineCountAndLine("WifiSpectrumData", 1));
        EXPECT_EQ((Lines{n.lines, n.sample}), readLineCountAndLine("WifiSpectrumIQDump", 1)) << n.node;
        EXPECT_EQ((Lines{n.lines, n.gains}), readLineCountAndLine("WifiSpectrumLNA_LPF_IndexDump", 1)) << n.node;
    }
}

TEST_F(IqCaptureCommands, CommandFailsIfFirmwareOrFileFails)
{
    for (const char *command : {"Icap_WifiSpec_Sysram=0", "Icap_WifiSpec_Sysram=1", "Icap_WifiSpec_Sysram=2"}) {
        SCOPED_TRACE(command);
        const u32 before = VSMP_GetCurrentSystemTime(nullptr);
        qchip.firmware->setReplyQuirk(EXT_CMD_ID_MULTIPLE_REG_ACCESS, {.times = 1, .mute = true});
        EXPECT_NE(0, set("vn0", command)) << "nobody answers";
        EXPECT_LT(VSMP_GetCurrentSystemTime(nullptr) - before, 10 * OS_HZ) << "and is asked no more";
        kernel.faults.file_write = 3;
        EXPECT_NE(0, set("vn0", command)) << "the disk is full";
    }
    std::filesystem::remove(captureFilePath("WifiSpectrumIQDump"));
    std::filesystem::create_symlink("elsewhere", captureFilePath("WifiSpectrumIQDump"));
    EXPECT_NE(0, set("vn0", "Icap_WifiSpec_Sysram=2"));
    EXPECT_FALSE(std::filesystem::exists(root + "/tmp/elsewhere"));
}

struct TwoBandCapture : IqCaptureCommands {
    TwoBandCapture()
        : IqCaptureCommands(
              "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nCountryRegionABand=7\nHT_BW=1\nVHT_BW=1\n")
    {
        EXPECT_EQ(0, open("vn1"));
        kernel.run(100'000);
    }
};

TEST_F(TwoBandCapture, NodeSelectsFrequencyAndWidthOfItsBand)
{
    const struct {
        u32 node, mhz, bw;
    } nodes[] = {{0x300D, 5210, 2}, {14, 5210, 2}, {6, 0, 0}};
    for (const auto &n : nodes) {
        EXPECT_EQ(n.mhz, Get_Icap_WifiSpec_CentralFreq_Info(pAd, n.node)) << n.node;
        EXPECT_EQ(n.bw, Get_Icap_WifiSpec_Bw_Info(pAd, n.node)) << n.node;
    }
    EXPECT_LT(Get_Icap_WifiSpec_CentralFreq_Info(pAd, 0x200B), 2485u);
    EXPECT_EQ(0, set("vn0", "Icap_WifiSpec_WirelessInfo=0,Icap_WifiSpec_WirelessInfo=1,Icap_WifiSpec_Result=1"));
}
