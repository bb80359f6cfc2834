#include "ql_wifi/entry/fw_event_payload.h"
#include "ql_wifi/mcu/cmd_calibration.h"
#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/mcu/cmd_spectrum.h"
#include "ql_wifi/mcu/cmd_tx_power.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "tests/fixtures/commands.h"
#include "tests/fixtures/one_card.h"

#include <filesystem>
#include <fstream>

// --- captured samples -------------------------------------------------------------------------------------------

struct FwEventPayload : testing::Test {
    FwEventPayload() { card.open("vn0"); }
    static constexpr u32 NODE = 0x10C04;

    std::filesystem::path path(const char *name) const { return card.root + "/tmp/WifiSpectrum_" + name + ".txt"; }
    // Returns the number of lines in the file, and its second line.
    std::pair<u32, std::string> lineCountAndSecondLine(const char *name) const
    {
        std::ifstream in(path(name));
        std::string line, second;
        u32 lines = 0;
        while (std::getline(in, line))
            if (++lines == 2)
                second = line;
        return {lines, second};
    }
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    chip::Firmware &firmware = *card.qchip.firmware;
};

TEST_F(FwEventPayload, SpectrumFilesHaveTheFormatOfTheCaptureNode)
{
    const struct {
        u32 node, lines;
        const char *sample;
    } nodes[] = {{12, 32768, "+064\t+257"}, {0x300B, 32768, "+0016\t+0257"}, {5, 0, ""}};
    for (const auto &n : nodes) {
        card.qchip.poke(NODE, n.node);
        EXPECT_EQ(0, QlCmdWifiSpectrumRawDataProc(pAd));
        EXPECT_EQ(std::pair(n.lines, std::string(n.sample)), lineCountAndSecondLine("IQ"));
        EXPECT_EQ(std::pair(n.lines, std::string(n.lines ? "+000\t+001" : "")), lineCountAndSecondLine("LNA_LPF"));
    }
}

TEST_F(FwEventPayload, FailedSpectrumCaptureClosesItsFiles)
{
    card.qchip.poke(NODE, 12);
    card.kernel.faults.file_write = 9; // simulates a full disk
    EXPECT_EQ(1, QlCmdWifiSpectrumRawDataProc(pAd));
    EXPECT_EQ(nullptr, pAd->Spectrum.File[0]);

    card.kernel.faults.file_close = true; // the file system reports the error only when the file is closed
    EXPECT_EQ(1, QlCmdWifiSpectrumRawDataProc(pAd));
    card.kernel.faults.file_close = false;

    firmware.setReplyQuirk(EXT_CMD_ID_WIFI_SPECTRUM, {.times = 1, .status = 1}); // the firmware sends no samples
    EXPECT_EQ(1, QlCmdWifiSpectrumRawDataProc(pAd));
    EXPECT_TRUE(card.kernel.logged("Dump data timeout"));

    // If a symbolic link has the name of the file, the driver does not follow it, and sends no command.
    std::filesystem::remove(path("LNA_LPF"));
    std::filesystem::create_symlink("elsewhere", path("LNA_LPF"));
    firmware.last.clear();
    EXPECT_EQ(1, QlCmdWifiSpectrumRawDataProc(pAd));
    EXPECT_TRUE(firmware.last[0xED00 | EXT_CMD_ID_WIFI_SPECTRUM].empty());
    EXPECT_FALSE(std::filesystem::exists(path("elsewhere")));
    EXPECT_EQ(nullptr, pAd->Spectrum.File[0]);
}

// A dump of 128 packets may take much longer than 5 s, for example if each sample is logged to a serial console. The
// dump fails only if a single packet takes longer than 5 s. Its files are then closed after this packet.
TEST(SpectrumCapture, SlowDumpSucceedsWhilePacketsArrive)
{
    u32 packet_ms = 0, samples = 0;
    OneCard card({.debug = LOG_TRACE, .console = [&](std::string_view text) {
                      if (text.find("Dump 1-way") != text.npos && ++samples % 256 == 100)
                          kern::msleep(packet_ms);
                  }});
    card.open("vn0");
    card.qchip.poke(FwEventPayload::NODE, 12);
    const struct {
        u32 packet_ms;
        int result;
    } cases[] = {{100, 0}, {6000, 1}};
    for (const auto &c : cases) {
        packet_ms = c.packet_ms;
        EXPECT_EQ(c.result, QlCmdWifiSpectrumRawDataProc(card.pAd)) << packet_ms;
        EXPECT_EQ(nullptr, card.pAd->Spectrum.File[0]);
    }
}

TEST_F(FwEventPayload, SpectrumCaptureEndsWhenItsStatusIsDone)
{
    constexpr u32 control = 0x810C00B8;
    card.qchip.pokeAt(control, 0xFFFFFFFF);
    EXPECT_EQ(0, QlCmdWifiSpectrumParamSet(pAd, {.Trigger = 1, .CaptureNode = 12}));
    EXPECT_EQ(1, QlCmdWifiSpectrumResultGet(pAd));
    card.kernel.run(3000);
    // The driver can't read the status of the capture.
    firmware.setReplyQuirk(EXT_CMD_ID_MULTIPLE_REG_ACCESS, {.times = 1, .mute = true});
    EXPECT_EQ(CAPTURE_UNKNOWN, QlCmdWifiSpectrumResultGet(pAd));
    EXPECT_EQ(0xFFFFFFFF, card.qchip.peekAt(control));
    EXPECT_EQ(0, QlCmdWifiSpectrumResultGet(pAd));
    EXPECT_EQ(0xE3FFFFFF, card.qchip.peekAt(control));
}

// --- factory calibration ----------------------------------------------------------------------------------------

TEST_F(FwEventPayload, PreCalibrationIsStoredAndRestoredByGroup)
{
    static u16 flags;
    pAd->E2pAccessMode = E2P_BIN_MODE;
    pAd->chipOps.eeread = [](VSMP_ADAPTER *, u16, u16 *value) { *value = flags; };
    pAd->chipOps.eewrite = [](VSMP_ADAPTER *, u16, u16 value) {
        flags = value;
        return STATUS_OK;
    };
    for (u16 groups : {0x1FF, 0x0ED}) { // bitmaps of channel groups: all nine, or six of them
        flags = 0x10;
        ignore_failure(os_alloc_mem(pAd, &pAd->PreCalStoreBuffer, CAL_PRECAL_SIZE));
        os_zero_mem(pAd->PreCalStoreBuffer, CAL_PRECAL_SIZE);
        pAd->PreCalGroupMask = groups;
        EXPECT_EQ(0, QlCmdGetPreCalResult(pAd, 0x1F, groups));
        card.kernel.run(100'000);
        EXPECT_TRUE(card.kernel.logged("Pre-calibration done !!"));
        EXPECT_EQ(0x14, flags);
        EXPECT_EQ(0, pAd->PreCalWriteOffset);

        firmware.asked.calibration.clear();
        EXPECT_EQ(0, QlCmdPreCalReStoreProc(pAd, {pAd->PreCalStoreBuffer, CAL_PRECAL_SIZE}));
        card.kernel.run(10'000);
        EXPECT_EQ(4u + u32(__builtin_popcount(groups)), firmware.asked.calibration.size());
        const chip::Block &iq = firmware.asked.calibration[{EXT_CMD_ID_TXIQ_CAL_INFO, 0}];
        for (u32 group = 0; group < CAL_GROUP_NUM; group++) // a measured value is never zero
            EXPECT_EQ(groups >> group & 1, iq[4 + 144 * group] != 0) << group;
        os_free_mem(pAd->PreCalStoreBuffer);
        pAd->PreCalStoreBuffer = nullptr;
        card.kernel.log.clear();
    }

    pAd->E2pAccessMode = E2P_FLASH_MODE;
    pAd->flash_offset = 0x4000; // offset of a second card's image
    std::vector<u8> buffer(CAL_PRECAL_SIZE), event(868);
    pAd->PreCalStoreBuffer = buffer.data();
    ExtEventPreCalStoreProc(pAd, PRE_CAL_RXFI, event);
    EXPECT_TRUE(card.kernel.logged("does not write the flash (0x8da8,"));
    pAd->PreCalStoreBuffer = nullptr;
}

TEST_F(FirmwareCommands, OnlyValidPreCalibrationResultsAreStored)
{
    std::vector<u8> event(1352, 7);
    const auto store = [&](u32 item, u16 groups, u32 length) {
        event[2] = u8(groups), event[3] = u8(groups >> 8), event[4] = 5;
        const u32 before = pAd->PreCalWriteOffset;
        ExtEventPreCalStoreProc(pAd, item, std::span(event).first(length));
        return pAd->PreCalWriteOffset - before;
    };
    EXPECT_EQ(0u, store(PRE_CAL_TXIQ, 5, 1300)); // there is no buffer for the results
    std::vector<u8> buffer(CAL_PRECAL_SIZE);
    pAd->PreCalStoreBuffer = buffer.data();
    EXPECT_EQ(0u, store(PRE_CAL_TXIQ, 5, 1299));
    EXPECT_EQ(12u + 2 * 144, store(PRE_CAL_TXIQ, 5, 1300));
    EXPECT_EQ(8u + 2 * 144, buffer[4] | buffer[5] << 8);
    // Stores six of nine groups, because PreCalGroupMask does not select all.
    EXPECT_EQ(12u + 6 * 144, store(PRE_CAL_TXDC, 0x1FF, 1300));
    // The event has results of channel group 5, but its bitmap lacks this group. So only the header is stored.
    EXPECT_EQ(16u, store(PRE_CAL_RXFD, 0x1DF, 1352));
    for (u32 i = 0; i < 6; i++)
        EXPECT_EQ(16u + 1344, store(PRE_CAL_RXFD, 0x1FF, 1352));
    EXPECT_EQ(16u, store(PRE_CAL_RXFD, 0x1FF, 1352));
    pAd->PreCalWriteOffset = 0; // the calibration was aborted, and a new one begins
    EXPECT_EQ(16u + 1344, store(PRE_CAL_RXFD, 0x1FF, 1352));
    pAd->PreCalWriteOffset = CAL_PRECAL_SIZE - 100;
    EXPECT_EQ(0u, store(PRE_CAL_TXIQ, 5, 1300));
    pAd->PreCalStoreBuffer = nullptr;
}

// --- beamforming and transmit power -----------------------------------------------------------------------------

TEST_F(FirmwareCommands, TxPowerReportsAreStoredAndLogged)
{
    const auto logged = [this](const char *text) {
        board.kernel.run(1000);
        return board.kernel.logged(text);
    };
    chip::Block tables(392);
    tables[0] = 0xFE, tables[391] = 5;
    firmware.reportPowerTable(tables);
    EXPECT_EQ(0, QlEPAcheck(pAd));
    EXPECT_EQ(0, QlCmdTxPwrShowInfo(pAd, 1));
    EXPECT_TRUE(logged("| BF Backoff Info"));
    EXPECT_TRUE(logged("| Upper Bound               : 0x3f"));
    EXPECT_EQ(-2, pAd->TxPowerCompTable[0][0][0]);
    EXPECT_EQ(5, pAd->TxPowerCompTable[1][48][3]);
    EXPECT_EQ(1, pAd->EPAInfo);

    board.kernel.log.clear();
    firmware.report(EXT_EVENT_ID_TX_POWER_FEATURE_CTRL, chip::Block(297));
    firmware.report(EXT_EVENT_ID_TX_POWER_FEATURE_CTRL, chip::Block(395).byte(0, 1));
    firmware.report(EXT_EVENT_ID_BF_STATUS_READ, chip::Block(8 + 767).byte(0, 19));
    EXPECT_TRUE(logged("ExtEventBfStatusRead: kind 19 of 775 bytes is too short"));
    EXPECT_FALSE(logged("EPPROME Info"));
    EXPECT_EQ(5, pAd->TxPowerCompTable[1][48][3]);
}

// --- templates --------------------------------------------------------------------------------------------------

TEST_F(FwEventPayload, BeaconTemplateIsSentWithItsTxDescriptor)
{
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
    const BCN_BUF before = wdev.bcn_buf;
    wdev.bcn_buf = {.bBcnSntReq = 1, .BeaconPkt = VsmpOSNetPktAlloc(pAd, 300), .TimIELocationInBeacon = 60};
    wdev.bcn_buf.BeaconPkt->data[3] = 18 << 2; // queue index of beacons
    wdev.bcn_buf.BeaconPkt->data[32 + 60] = 5; // element ID of the TIM
    VS54xx_UpdateBcnAndTimToMcu(pAd, &wdev, 100, 0, FALSE);
    card.kernel.run(10'000);
    const chip::Block &sent = firmware.last[0xED00 | EXT_CMD_ID_BCN_OFFLOAD];
    ASSERT_EQ(528u, sent.size());
    EXPECT_EQ(132, chip::View(sent).half(8));
    EXPECT_EQ(92, chip::View(sent).half(10));
    EXPECT_EQ(32, chip::View(sent).half(6));
    VSMPFreeNdisPacket(pAd, wdev.bcn_buf.BeaconPkt);
    wdev.bcn_buf = before;

    VS54xx_UpdateBcnAndTimToMcu(pAd, nullptr, 100, 0, FALSE);
    EXPECT_TRUE(card.kernel.logged("VS54xx_UpdateBcnAndTimToMcu(): wdev is NULL!"));
}
