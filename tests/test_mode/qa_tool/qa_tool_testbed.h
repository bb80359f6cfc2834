// A production line: a card with two networks on each band, and the tool that tests it through either of them.
#pragma once

#include "tests/fixtures/qa_tool.h"
#include "tests/test_mode/commands/ate_dual_band_testbed.h"

struct QaToolTestbed : AteDualBandTestbed {
    QaTool tool{kernel}, second{kernel, "vn1"};

    // What the firmware answers to the next command of a kind.
    void refuseNextCommand(u8 ext) { qchip.firmware->setReplyQuirk(ext, {.times = 1, .status = 1}); }
    void endTest() { EXPECT_TRUE(runCommands(0, "ATE=ATESTOP")); }
};
