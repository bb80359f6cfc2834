#include "ql_wifi/embedded/common/start_stop/bringup.h"

#include "ql_wifi/records/adapter.h"

#include <gtest/gtest.h>

using Calls = std::vector<std::string>;
static Calls calls;

template <char Name, int Status = 0>
static int run(VSMP_ADAPTER *)
{
    calls.push_back({Name});
    return Status;
}
template <char Name>
static void undo(VSMP_ADAPTER *)
{
    calls.push_back({'-', Name});
}

TEST(BringUp, FailedStepUndoesEarlierStepsInCloseOrder)
{
    constexpr OPEN_STEP open[] = {{1, run<'a'>}, {2, run<'b'>}, {0, run<'c'>}, {4, run<'d', 5>}, {8, run<'e'>}};
    constexpr CLOSE_STEP close[] = {{8, undo<'e'>}, {1, undo<'a'>}, {0, undo<'*'>}, {4, undo<'d'>}, {2, undo<'b'>}};
    const auto pAd = std::make_unique<VSMP_ADAPTER>();

    EXPECT_EQ(5, run_open_steps(pAd.get(), open));
    run_close_steps(pAd.get(), close);
    run_close_steps(pAd.get(), close);
    EXPECT_EQ((Calls{"a", "b", "c", "d", "-a", "-*", "-d", "-b", "-*"}), calls);
}
