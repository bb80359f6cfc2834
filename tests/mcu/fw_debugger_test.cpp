#include "tests/fixtures/fw_board.h"

#include "ql_wifi/mcu/fw_debugger.h"

#include <gtest/gtest.h>

// The dump is needed when the firmware has crashed. So it must end in time even if the firmware does not reply.
TEST(FwDebugger, DumpEndsInTimeIfTheN9IsDead)
{
    FwBoard board;
    board.startFirmware();
    kern::Kernel &kernel = board.kernel;
    constexpr u32 status = 0x8206C064, asserted = 1 << 10;

    show_fdb_n9_log(board.pAd, nullptr);
    EXPECT_TRUE(kernel.logged("ASSERT: 0"));
    EXPECT_FALSE(kernel.logged("exp_assert_state"));
    EXPECT_TRUE(kernel.logged("[T32] R.S R3 0x2090018")); // R3 is register 6, and the model returns 0x2090000 + 4 * 6
    EXPECT_EQ(100u, kernel.countLogged("[T32] D.S"));
    EXPECT_EQ(1u, kernel.countLogged("PC = 0xa1c"));
    EXPECT_TRUE(kernel.logged("g_boot_count(020a7004) = 0x0"));

    board.qchip.pokeAt(status, board.qchip.peekAt(status) | asserted);
    kernel.log.clear();
    show_fdb_n9_log(board.pAd, nullptr);
    EXPECT_TRUE(kernel.logged("exp_assert_state = 0x0"));

    board.qchip.settings.n9_dead = true;
    kernel.log.clear();
    const u64 start = kern::now_us();
    show_fdb_n9_log(board.pAd, nullptr);
    EXPECT_LT(kern::now_us() - start, 1'100'000u);
    EXPECT_FALSE(kernel.logged("[T32]"));
    EXPECT_FALSE(kernel.logged("exp_assert_state"));
    EXPECT_TRUE(kernel.logged("SER_TRIGGER_REASON"));
    EXPECT_EQ("============== SER dump end=============", kernel.log.back().text);
}

TEST(FwDebugger, DumpsTheCr4AndTheDmaEngines)
{
    FwBoard board;
    board.startFirmware();
    show_fdb_cr4_log(board.pAd, nullptr);
    EXPECT_EQ(3u, board.kernel.countLogged("cmd = 0x226, return = 0x226"));
    EXPECT_TRUE(board.kernel.logged("0x50000304 = 0x"));
    EXPECT_TRUE(board.kernel.logged("[Rx Ring1][M: 512,C:"));

    fdb_enable(board.pAd);
    EXPECT_EQ(0x1103u, board.qchip.peekAt(0x8206C068));
    EXPECT_EQ(0x2860u, board.qchip.peekAt(0x8206C070));
}
