#include "ql_wifi/mcu/cmd_calibration.h"
#include "tests/fixtures/commands.h"

#include <algorithm>
#include <cstring>

TEST_F(FirmwareCommands, CompleteCalibrationItemsAreSentInDualBandMode)
{
    const auto commands_of = [this](auto send) {
        std::string list;
        firmware.watcher = [&list](const chip::Command &command) {
            char text[8];
            snprintf(text, sizeof text, "%02x ", command.ext);
            list += text;
        };
        send();
        board.kernel.run(1000);
        firmware.watcher = nullptr;
        return list;
    };
    const auto restore_commands = [&] { return commands_of([this] { rlmCalCacheApply(pAd, pAd->rlmCalCache); }); };
    RLM_CAL_CACHE &cache = *pAd->rlmCalCache;
    cache.done = CAL_DONE_RXFI | CAL_DONE_RXFD_ALL;
    for (u32 group = 0; group < CAL_GROUP_NUM; group++)
        cache.rxfd[group].channel_group = group;
    EXPECT_EQ("", restore_commands());
    pAd->CommonCfg.dbdc_mode = 1;
    // RXFI (0x65), nine groups of RXFD (0x66), and the final command (0x67). TX items were not measured.
    EXPECT_EQ("65 66 66 66 66 66 66 66 66 66 67 ", restore_commands());
    cache.done = CAL_DONE_TXLPF | CAL_DONE_RXFI;
    EXPECT_EQ("67 ", restore_commands());
    EXPECT_EQ("01", lastPayloadAsHex(EXT_CMD_ID_POR_CAL_INFO));
    EXPECT_EQ("", commands_of([&] { QlCmdSetTxIqCal(pAd, &cache); }));
    EXPECT_EQ("62 ", commands_of([&] { QlCmdSetTxLpfCal(pAd, &cache); }));
}

// Builds an image of pre-calibration records, as the driver stores them.
struct Image {
    std::vector<u8> bytes;
    Image &add(u32 item, u32 length, u16 groups, u32 group, u32 data_len, u8 value)
    {
        const le32 head[] = {item, length};
        const le16 header[] = {0, groups};
        append(head, sizeof head);
        append(header, sizeof header);
        if (item == PRE_CAL_TXLPF || item == PRE_CAL_RXFD) {
            const le32 more(group);
            append(&more, sizeof more);
        }
        bytes.insert(bytes.end(), data_len, value);
        return *this;
    }
    void append(const void *data, std::size_t length)
    {
        const u8 *from = static_cast<const u8 *>(data);
        bytes.insert(bytes.end(), from, from + length);
    }
};

TEST_F(FirmwareCommands, PreCalibrationIsRestoredUpToTheFirstInvalidRecord)
{
    const auto restored = [this](const Image &image) {
        firmware.asked.calibration.clear();
        EXPECT_EQ(0, QlCmdPreCalReStoreProc(pAd, image.bytes));
        board.kernel.run(1000);
        std::string list;
        for (const auto &[what, payload] : firmware.asked.calibration)
            list += std::to_string(what.first) + "/" + std::to_string(what.second) + " ";
        return list;
    };
    // The image has no TXLPF record. Its TXIQ record contains only the channel groups 0 and 2, and their data must be
    // restored to the positions of these groups.
    Image image;
    image.add(PRE_CAL_TXIQ, 8 + 2 * 144, 0x5, 0, 2 * 144, 7).add(PRE_CAL_RXFD, 12 + 1344, 0x8, 3, 1344, 9);
    EXPECT_EQ("99/0 102/3 ", restored(image));
    const chip::Block &iq = firmware.asked.calibration[{EXT_CMD_ID_TXIQ_CAL_INFO, 0}];
    EXPECT_EQ((std::vector<u8>{7, 0, 7, 0}), (std::vector<u8>{iq[4 + 143], iq[4 + 144], iq[4 + 288], iq[4 + 432]}));
    EXPECT_EQ(9, (firmware.asked.calibration[{EXT_CMD_ID_RXFD_CAL_INFO, 3}][1351]));

    // The record is longer than the image.
    EXPECT_EQ("", restored(Image().add(PRE_CAL_TXIQ, 0xFFFFFFFC, 0x1, 0, 144, 7)));
    EXPECT_EQ("", restored(Image().add(PRE_CAL_TXLPF, 3, 0x1, 0, 24, 7))); // the record is shorter than its header
    EXPECT_EQ("", restored(Image().add(PRE_CAL_RXFD, 12 + 1344, 0x8, 40, 1344, 9))); // channel group 40 does not exist
    EXPECT_EQ("", restored(Image().add(PRE_CAL_RXFD, 12, 0x8, 3, 0, 0))); // the record contains no data for its group
    // The record names nine channel groups, but has data for one.
    EXPECT_EQ("98/0 ", restored(Image().add(PRE_CAL_TXLPF, 12 + 24, 0x1FF, 0, 24, 7).add(9, 4, 0, 0, 0, 0)));
    // The command's bitmap of channel groups contains only group 0, which had data.
    EXPECT_EQ(1, chip::View(firmware.asked.calibration[{EXT_CMD_ID_TXLPF_CAL_INFO, 0}]).half(2));
    EXPECT_EQ("", restored(Image()));
}

TEST_F(FirmwareCommands, ChannelCalibrationIsReadAndWrittenInEepromFileMode)
{
    const CAL_TARGET target{.Freq = 5190, .CentralChannel = 38, .Bw = BW_40, .Is5G = 1};
    DCOC_RESULT result{}, nothing{};
    EXPECT_EQ(0, QlCmdGetRXDCOCCalResult(pAd, CAL_FROM_CHIP, target, &result));
    EXPECT_EQ(0, result.data[0]);
    pAd->E2pAccessMode = E2P_BIN_MODE;
    EXPECT_EQ(0, QlCmdGetRXDCOCCalResult(pAd, CAL_FROM_CHIP, target, &result));
    EXPECT_EQ(0, std::count(result.data, std::end(result.data), 0));
    EXPECT_EQ(0, QlCmdGetRXDCOCCalResult(pAd, CAL_TO_CHIP, target, &result));
    const chip::Block &kept = firmware.asked.calibration[{EXT_CMD_ID_RXDCOC_CAL_RESULT, 5190}];
    EXPECT_EQ(0, std::memcmp(result.data, kept.data(), sizeof result.data));

    EXPECT_EQ(1, QlCmdGetRXDCOCCalResult(pAd, CAL_TO_CHIP, target, &nothing));
    EXPECT_EQ(1u, std::exchange(firmware.refusals, {}).size());
    DPD_RESULT dpd{};
    EXPECT_EQ(0, QlCmdGetTXDPDCalResult(pAd, CAL_FROM_CHIP, target, &dpd));
    EXPECT_EQ(1, dpd.header[5]); // validity flag of the result
}

TEST_F(FirmwareCommands, CalibrationPayloadsMatchFirmwareLayout)
{
    pAd->chipOps.eeread = [](VSMP_ADAPTER *, u16 offset, u16 *value) { *value = offset; };
    expectPayloads(EXT_CMD_ID_PA_TRIM_RESTORE,
                   {{"00 00 00 00 10 00 00 00 38 03 3a 03 3c 03 3e 03 b3 03 b5 03 b7 03 b9 03",
                     SEND(QlCmdCalReStoreFromFileProc(pAd, 0))},
                    {nullptr, SEND(QlCmdCalReStoreFromFileProc(pAd, 1)), 1}});
    expectPayloads(EXT_CMD_ID_THERMAL_RECAL_MODE, {{"02", SEND(QlCmdThermalReCalMode(pAd, 2))}});
    expectPayloads(EXT_CMD_ID_RDCE, {{"00 01 02 03", SEND(QlCmdRDCE(pAd, 1, 2, 3))}});
    EXPECT_TRUE(board.kernel.logged("QlCmdRDCERsp:(ret = 1) RDCE VERIFY [PASS]"));
    pAd->e2p_buffer[0x54] = 0xAB;
    expectPayloads(EXT_CMD_ID_THERMO_CAL, {{"01 02 03 04 05 fa 07 00 53 00 00 00 54 00 ab 00 55",
                                            SEND(QlCmdThermoCal(pAd, {1, 2, 3, 4, 5, -6, 7}))}});
}
