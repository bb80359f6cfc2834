// Firmware commands that are refused, or get a late, a short or no reply, on a card in use. The caller must get an
// error in time, and no memory may be lost.
#include "tests/fixtures/one_card.h"

#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/mcu/cmd_eeprom.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/mcu/fw_channel.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"
#include "platform/kernel/sched.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 UNTOUCHED = 0xDEADBEEF;

struct Call {
    const char *name;
    u8 ext;
    Status (*send)(VSMP_ADAPTER *, u32 *value);
};

const Call kCalls[] = {
    {"temperature", EXT_CMD_ID_GET_THERMAL_SENSOR,
     [](VSMP_ADAPTER *pAd, u32 *value) { return QlCmdGetThermalSensorResult(pAd, 0, value); }},
    {"free blocks", EXT_CMD_ID_EFUSE_FREE_BLOCK,
     [](VSMP_ADAPTER *pAd, u32 *value) { return QlCmdEfuseFreeBlockCount(pAd, 0, value); }},
    {"busy time", EXT_CMD_ID_GET_MAC_INFO,
     [](VSMP_ADAPTER *pAd, u32 *value) { return QlCmdGetChBusyCnt(pAd, 0, value); }},
    {"band of one entry", EXT_CMD_ID_DBDC_CTRL,
     [](VSMP_ADAPTER *pAd, u32 *value) {
         DBDC_BAND_CTRL ctrl{};
         ctrl.TotalNum = 1;
         const Status status = QlCmdGetDbdcCtrl(pAd, &ctrl);
         if (ctrl.DbdcEnable || ctrl.TotalNum != 1)
             *value = ctrl.DbdcEnable;
         return status;
     }},
    {"registers", EXT_CMD_ID_MULTIPLE_REG_ACCESS,
     [](VSMP_ADAPTER *pAd, u32 *value) {
         REG_ACCESS access{0x810C00B8, *value};
         const Status status = QlCmdMultipleMacRegAccessRead(pAd, &access, 1);
         *value = access.Value;
         return status;
     }},
    {"slot time", EXT_CMD_ID_SLOT_TIME_SET,
     [](VSMP_ADAPTER *pAd, u32 *) { return QlCmdSlotTimeSet(pAd, 9, 10, 2, 360, 0); }},
    {"receiver", EXT_CMD_ID_MAC_ENABLE_CTRL, [](VSMP_ADAPTER *pAd, u32 *) { return QlCmdSetMacTxRx(pAd, 0, 1); }},
};

struct Failure {
    const char *name;
    chip::ReplyQuirk manner;
    bool times_out; // true: no reply arrives before the timeout
};
const Failure kFailures[] = {
    {"mute", {.times = 1, .mute = true}, true},
    {"late", {.times = 1, .late_us = 3'100'000}, true},
    {"short", {.times = 1, .length = 4}, false},
    {"refusing", {.times = 1, .status = 1}, false},
};

} // namespace

TEST(FirmwareFailures, FailedCommandReturnsAnErrorInTimeAndLeaksNothing)
{
    OneCard card;
    card.open("vn0");
    card.kernel.run(1'000'000);
    MlmePeriodicStop(card.pAd); // the periodic task would send commands of its own
    chip::Firmware &firmware = *card.qchip.firmware;
    VSMP_ADAPTER *pAd = card.pAd;
    u32 temperature;
    ignore_failure(kCalls[0].send(pAd, &temperature)); // sending a command also frees the message of the previous one

    for (const Call &call : kCalls)
        for (const Failure &failure : kFailures) {
            SCOPED_TRACE(std::string(call.name) + ", " + failure.name);
            const s64 open = pAd->ctl.alloc_cmd_msg - pAd->ctl.free_cmd_msg;
            firmware.setReplyQuirk(call.ext, failure.manner);
            u32 value = UNTOUCHED;
            const u64 before = kern::now_us();
            EXPECT_EQ(1, call.send(pAd, &value));
            const u64 took = (kern::now_us() - before) / 1000;
            EXPECT_TRUE(failure.times_out ? took >= 2990 && took <= 3010 : took <= 10) << took << " ms";
            EXPECT_EQ(UNTOUCHED, value);

            card.kernel.run(200'000); // a late reply arrives now, when no command waits for this reply
            EXPECT_EQ(open, pAd->ctl.alloc_cmd_msg - pAd->ctl.free_cmd_msg);
            EXPECT_EQ(0u, DuvozQueueLen(&pAd->ctl, &pAd->ctl.ackq));
            EXPECT_EQ(0, call.send(pAd, &value)); // the next command succeeds
        }
    EXPECT_EQ(std::vector<std::string>{}, firmware.refusals);
}
