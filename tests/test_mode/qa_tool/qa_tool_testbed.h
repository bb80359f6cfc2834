// A card with two BSSs on each band, and the factory's tool on one interface of each band.
#pragma once

#include "tests/fixtures/qa_tool.h"
#include "tests/test_mode/commands/ate_dual_band_testbed.h"

struct QaToolTestbed : AteDualBandTestbed {
    QaTool tool{kernel}, second{kernel, "vn1"};

    // Makes the firmware refuse the next command with this extended number.
    void refuseNextCommand(u8 ext) { qchip.firmware->setReplyQuirk(ext, {.times = 1, .status = 1}); }
    void endTest() { EXPECT_TRUE(runCommands(0, "ATE=ATESTOP")); }
};
