// Runs private commands while the firmware refuses one of the requests that the command sends. The command must then
// fail, unless the driver can do without this request.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>
#include <set>

namespace {

// EXT_CMD_ID_* of requests that the driver sends when it starts or tunes a band. The band works without them, so a
// private command that tunes the radio may succeed although the firmware has refused them.
const std::set<u8> kSentAtBandStart = {
    EXT_CMD_ID_STAREC_UPDATE,   EXT_CMD_ID_EDCA_SET,        EXT_CMD_ID_WTBL_UPDATE,
    EXT_CMD_ID_VOW_DRR_CTRL,    EXT_CMD_ID_RDD_CTRL,        EXT_CMD_ID_PROTECT_CTRL,
    EXT_CMD_ID_DBDC_CTRL,       EXT_CMD_ID_MAC_ENABLE_CTRL, EXT_CMD_ID_VOW_RX_AIRTIME_CTRL,
    EXT_CMD_ID_VOW_MODULE_CTRL, EXT_CMD_ID_SET_RX_PATH,
};
const std::set<std::pair<std::string, u8>> kIgnoredRefusals = {
    // "vow_sta_pause" succeeds if its request was sent, even if the firmware refuses it
    {"vow_sta_pause", EXT_CMD_ID_VOW_DRR_CTRL},
};

// Makes the firmware refuse one kind of request after the other. A private command that sent a request of the refused
// kind must fail, except in the cases that `expectFailureIfRefused` skips.
class RefusalChecker {
  public:
    explicit RefusalChecker(Testbed &its_testbed) : testbed(its_testbed)
    {
        testbed.qchip.firmware->watcher = [this](const chip::Command &command) {
            if (command.cid == CMD_ID_EXT_CMD && command.waits())
                asked.insert(command.ext);
        };
    }
    ~RefusalChecker() { testbed.qchip.firmware->watcher = nullptr; }

    void expectFailureIfRefused(bool sets, const std::string &keyword, const std::string &value)
    {
        const std::string text = keyword + "=" + value;
        if (runPrivateCommand(sets, text) != 0)
            return;
        const std::set<u8> all = asked;
        const bool tunes = all.contains(EXT_CMD_ID_CHANNEL_SWITCH);
        for (const u8 ext : all) {
            // the command does not wait until the firmware has the new beacon
            const bool is_sent_later = ext == EXT_CMD_ID_BCN_OFFLOAD;
            if (is_sent_later || (tunes && kSentAtBandStart.contains(ext)) || kIgnoredRefusals.contains({keyword, ext}))
                continue;
            testbed.qchip.firmware->setReplyQuirk(ext, {.status = 1});
            const bool succeeds = runPrivateCommand(sets, text) == 0;
            EXPECT_FALSE(succeeds && asked.contains(ext))
                << text << " though " << std::hex << u32(ext) << " was refused";
            testbed.qchip.firmware->setReplyQuirk(ext, {.times = 0});
        }
    }

  private:
    int runPrivateCommand(bool sets, const std::string &text)
    {
        testbed.wait(1); // the previous command may have left work to other threads
        asked.clear();
        return sets ? testbed.set("vn0", text) : testbed.show("vn0", text);
    }

    Testbed &testbed;
    std::set<u8> asked; // EXT_CMD_ID_* of the requests that the private command has sent and waited for
};

} // namespace

TEST(FirmwareRefusal, PrivateCommandFailsIfFirmwareRefusesAnyRequest)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    {
        RefusalChecker refusals(testbed);
        for (const COMMAND_FILE *file : all_command_files())
            for (const bool sets : {true, false})
                for (const PRIV_CMD_ENTRY &row : sets ? file->set : file->show) {
                    const std::string keyword = row.keyword;
                    const bool rewrites_chip = keyword.starts_with("efuse") || keyword == "bufferWriteBack";
                    for (const char *value : {"1", "1-1-1", "1:1:1:1:1:1:1"})
                        if (!rewrites_chip)
                            refusals.expectFailureIfRefused(sets, keyword, value);
                }
    }
    testbed.qchip.firmware->refusals.clear();
    testbed.air.watcher.violations.clear();
}
