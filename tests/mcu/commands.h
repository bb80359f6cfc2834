// Commands by the bytes that reach the firmware. It refuses wrong lengths and values by itself, and no test may end
// with a refusal that it did not ask for.
#pragma once

#include "tests/mcu/fw_board.h"

#include <gtest/gtest.h>

struct Commands : testing::Test {
    Commands();
    ~Commands() override { EXPECT_EQ(std::vector<std::string>{}, firmware.refusals); }

    struct Row {
        const char *payload; // in hexadecimal, up to its last byte that is not zero; null: nothing is sent
        int (*send)(VSMP_ADAPTER *);
        int status = 0;
    };
    void check(u8 ext, std::initializer_list<Row> rows, u8 cid = CMD_ID_EXT_CMD);
    std::string sent(u8 ext, u8 cid = CMD_ID_EXT_CMD); // the newest payload, written like that

    FwBoard board;
    chip::Firmware &firmware = board.firmware;
    VSMP_ADAPTER *pAd = board.pAd;
};
#define SEND(...) [](VSMP_ADAPTER *pAd) -> int { return __VA_ARGS__; }
