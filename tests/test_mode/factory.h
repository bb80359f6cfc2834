// A card that goes into the factory and comes back.
#pragma once

#include "tests/fixtures/house.h"

#include "platform/chip/firmware.h"

#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_rx.h"
#include "ql_wifi/test_mode/ate_tx.h"

#include <gtest/gtest.h>

struct Factory : House {
    explicit Factory(const std::string &profile = "SSID=ci\n", const std::vector<std::string> &devices = {"vn0"})
        : House(profile)
    {
        for (const std::string &device : devices)
            EXPECT_EQ(0, open(device));
        command();
    }
    // The next operations are for this interface.
    void command(u8 bss = 0)
    {
        pAd->OS_Handle->ioctl_if_type = bss ? IOCTL_IF_TYPE_MBSS : IOCTL_IF_TYPE_MAIN;
        pAd->OS_Handle->ioctl_if = bss;
    }
    ATE_BAND_INFO &band(u8 idx = 0) { return pAd->ATECtrl.Band[idx]; }
};
