// A card for tests of the driver's test mode, in which a factory measures the radio (ATE). Records the frames that the
// card sends during a test.
#pragma once

#include "tests/fixtures/testbed.h"

#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_rx.h"
#include "ql_wifi/test_mode/ate_tx.h"

#include <gtest/gtest.h>

constexpr const char *DBDC_PROFILE = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=ci\n"
                                     "CountryRegion=1\nCountryRegionABand=7\nHT_BSSCoexistence=0\n";

struct AteTestbed : Testbed {
    explicit AteTestbed(const std::string &profile = "SSID=ci\n", const std::vector<std::string> &devices = {"vn0"})
        : Testbed(profile)
    {
        for (const std::string &device : devices)
            EXPECT_EQ(0, open(device));
        selectCommandInterface();
        qchip.data->onAir = [this](const chip::Sent &how, std::span<const u8> bytes) {
            if (ate_running(pAd))
                sent.push_back({how, {bytes.begin(), bytes.end()}});
        };
    }

    // Selects the interface of this BSS for the next operations, as a private command on the interface does.
    void selectCommandInterface(u8 bss = 0)
    {
        pAd->OS_Handle->ioctl_if_type = bss ? IOCTL_IF_TYPE_MBSS : IOCTL_IF_TYPE_MAIN;
        pAd->OS_Handle->ioctl_if = bss;
    }
    ATE_BAND_INFO &band(u8 idx = 0) { return pAd->ATECtrl.Band[idx]; }
    chip::Asked::Band &radio_of_band(u8 idx) { return qchip.firmware->asked.bands[idx]; }

    struct Frame {
        chip::Sent how;
        air::Bytes bytes;
    };
    std::vector<Frame> sent; // frames that the card has sent in test mode
};
