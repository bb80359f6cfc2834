#include "tests/fixtures/fw_board.h"

#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/mcu/fw_download.h"
#include "ql_wifi/mcu/fw_hif.h"

#include "platform/chip/images.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

struct FwDownload : testing::Test {
    void resetMcu()
    {
        pAd->chipOps.ResetMcuViaWdt(pAd);
        EXPECT_EQ(1u, QlAsicGetFwSyncValue(pAd)) << "only the ROM code runs";
    }
    void expectRunning(const std::string &when)
    {
        EXPECT_EQ(7u, QlAsicGetFwSyncValue(pAd)) << when;
        EXPECT_EQ(FW_STATE_RUNNING, pAd->ctl.fw_state) << when;
        EXPECT_EQ(0, board.read().status) << when;
    }
    // Lets the driver load the given images instead of its own.
    void useImages(std::span<const u8> patch, std::span<const u8> n9, std::span<const u8> cr4)
    {
        CHIP_CAP &cap = pAd->chipCap;
        cap.rom_patch_image = patch.data(), cap.rom_patch_len = u32(patch.size());
        cap.fw_image = n9.data(), cap.fw_len = u32(n9.size());
        cap.cr4_fw_image = cr4.data(), cap.cr4_fw_len = u32(cr4.size());
        pAd->chipOps.FwPrepare = [](VSMP_ADAPTER *) {};
    }

    FwBoard board;
    chip::Firmware &firmware = board.firmware;
    VSMP_ADAPTER *pAd = board.pAd;
};

} // namespace

TEST_F(FwDownload, FirmwareCanBeLoadedRepeatedly)
{
    for (int open = 1; open <= 3; open++) {
        EXPECT_EQ(0, board.downloadFirmware());
        expectRunning("open " + std::to_string(open));
        NICRestartFirmware(pAd);
        EXPECT_EQ(1u, QlAsicGetFwSyncValue(pAd));
    }
    EXPECT_EQ(3u, board.kernel.countLogged("WiFI ROM Patch Download Success"));
    EXPECT_EQ(std::vector<std::string>{}, firmware.refusals);
}

// Nine steps of the download wait for a reply. In this test, the chip refuses each of them once, and once sends no
// reply. If the driver ignored such a failure, the access point would run with an incomplete firmware.
TEST_F(FwDownload, FailedStepFailsOnlyItsOwnDownload)
{
    for (const chip::ReplyQuirk &manner :
         {chip::ReplyQuirk{.times = 1, .status = 1}, chip::ReplyQuirk{.times = 1, .mute = true}}) {
        for (u32 step = 1; step <= 9; step++) {
            const std::string what = (manner.mute ? "silence at step " : "refusal at step ") + std::to_string(step);
            firmware.watcher = [&, count = 0u](const chip::Command &command) mutable {
                if (command.waits() && ++count == step)
                    firmware.setReplyQuirk(command.cid, 0, manner);
            };
            // For the first step, status 1 means that the ROM patch is loaded already, and status 0 is a refusal.
            if (step == 1 && !manner.mute)
                firmware.watcher = [&](const chip::Command &) {
                    firmware.setReplyQuirk(0x10, 0, {.times = 1, .status = 0});
                };
            EXPECT_NE(0, board.downloadFirmware()) << what;
            firmware.watcher = nullptr;
            firmware.setReplyQuirk(0x10, 0, {});

            resetMcu();
            EXPECT_EQ(0, board.downloadFirmware()) << what;
            expectRunning(what);
            resetMcu();
        }
    }
}

// The ROM code may also reply to a download command with the generic command result.
TEST_F(FwDownload, DownloadReturnsStatusOfGenericResultEvent)
{
    for (const u8 cid : {CMD_ID_PATCH_FINISH_REQ, CMD_ID_RESTART_DL_REQ})
        for (u8 status : {0, 1}) {
            if (cid == CMD_ID_RESTART_DL_REQ)
                board.startFirmware(); // the download sends this command only to a running firmware
            firmware.watcher = [&](const chip::Command &command) {
                if (command.cid != cid)
                    return;
                firmware.setReplyQuirk(command.cid, 0, {.times = 1, .mute = true});
                board.qchip.sendToHost(chip::Up::Rx1,
                                       chip::buildEventBuffer({.eid = EVENT_ID_CMD_RESULT, .seq = command.seq},
                                                              chip::Block{status, command.cid}),
                                       true);
            };
            EXPECT_EQ(status, board.downloadFirmware()) << u32(cid);
            firmware.watcher = nullptr;
            resetMcu();
        }
}

// The driver has ended without stopping the chip. The chip still runs both processors, or only the N9.
TEST_F(FwDownload, UncleanStopIsRepairedByDownloadOrReset)
{
    board.startFirmware();
    EXPECT_EQ(0, board.downloadFirmware()); // stops the running firmware, and loads it again
    expectRunning("both ran");

    resetMcu();
    firmware.watcher = [&](const chip::Command &command) {
        if (command.cid == CMD_ID_FW_START_REQ && command.word(0) == 4)
            firmware.setReplyQuirk(command.cid, 0, {.times = 1, .status = 1});
    };
    EXPECT_EQ(1, board.downloadFirmware());
    board.kernel.run(1000);
    EXPECT_EQ(3u, QlAsicGetFwSyncValue(pAd));
    firmware.watcher = nullptr;
    EXPECT_EQ(1, board.downloadFirmware());
    resetMcu();
    EXPECT_EQ(0, board.downloadFirmware());
    expectRunning("the N9 ran");
}

// The N9's image has more pieces than the download ring has slots. So the driver must reuse the slots that the chip has
// already read, also if the interrupts for these slots come late.
TEST_F(FwDownload, ImagesLongerThanTheTxRingAreLoaded)
{
    board.qchip.settings.extra_delay_us = 4000; // delays the interrupts of the rings by an eighth of this: 0.5 ms
    const chip::Block patch = chip::romPatch(11150), n9 = chip::n9Image(700000), cr4 = chip::cr4Image(116516);
    useImages(patch, n9, cr4);
    EXPECT_EQ(0, board.downloadFirmware());
    expectRunning("long images");
    EXPECT_EQ(std::vector<std::string>{}, firmware.refusals);
}

// Images may come from files, so the lengths that they contain may be wrong.
TEST_F(FwDownload, DamagedImagesAreNotSent)
{
    const chip::Block patch = chip::romPatch(1230), n9 = chip::n9Image(6072), cr4 = chip::cr4Image(1536);
    const auto refused = [&](std::span<const u8> patch, std::span<const u8> n9, std::span<const u8> cr4, int loaded) {
        useImages(patch, n9, cr4);
        EXPECT_EQ(loaded, NICLoadRomPatch(pAd));
        const u64 commands = firmware.commands_with_reply;
        EXPECT_EQ(1, NICLoadFirmware(pAd));
        EXPECT_EQ(commands, firmware.commands_with_reply);
    };
    refused(std::span(patch).first(29), std::span(n9).first(71), cr4, 1);
    refused({}, {}, cr4, 1);
    const auto longer = [](chip::Block image, std::size_t trailer, u32 length) {
        return image.word(image.size() - trailer + 32, length);
    };
    refused(patch, longer(n9, 72, 0xFFFFFFFF), cr4, 0);
    refused(patch, longer(n9, 36, 6072), cr4, 0);
    refused(patch, n9, longer(cr4, 36, 1536 - 39), 0);
    refused(patch, n9, {}, 0);
}

TEST(FwDownloadFromFiles, ImagesAreLoadedFromFirmwareFiles)
{
    char root[] = "/tmp/ql5290-XXXXXX";
    ASSERT_TRUE(mkdtemp(root));
    const std::filesystem::path folder = std::string(root) + "/lib/firmware";
    std::filesystem::create_directories(folder);
    const auto write = [&](const char *name, const chip::Block &image) {
        std::ofstream(folder / name, std::ios::binary)
            .write(reinterpret_cast<const char *>(image.data()), image.size());
    };
    write("patch.bin", chip::romPatch(5000));
    write("n9.bin", chip::n9Image(100000)); // longer than the largest contiguous block of the simulated kernel
    {
        FwBoard board{{.root = root}};
        CHIP_CAP &cap = board.pAd->chipCap;
        cap.fw_from_file = 1;
        cap.rom_patch_bin_file_name = "patch.bin";
        cap.fw_bin_file_name = "n9.bin";
        EXPECT_EQ(0, NICLoadRomPatch(board.pAd));
        EXPECT_EQ(0, NICLoadFirmware(board.pAd));
        EXPECT_EQ(0, board.read().status);

        cap.fw_bin_file_name = "none.bin";
        EXPECT_EQ(1, NICLoadFirmware(board.pAd));
        EXPECT_TRUE(board.kernel.logged("Please assign a fw image(/lib/firmware/none.bin), load_method(1)"));
    }
    std::filesystem::remove_all(root);
}
