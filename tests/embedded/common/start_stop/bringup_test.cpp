#include "ql_wifi/embedded/common/start_stop/bringup.h"

#include "ql_wifi/records/adapter.h"

#include <gtest/gtest.h>

using Calls = std::vector<std::string>;
static Calls calls;

template <char Name, int Answer = 0>
static Status record_open_step(VSMP_ADAPTER *)
{
    calls.push_back({Name});
    return Status(Answer);
}
template <char Name>
static void record_close_step(VSMP_ADAPTER *)
{
    calls.push_back({'-', Name});
}

TEST(BringUp, FailedStepUndoesEarlierStepsInCloseOrder)
{
    constexpr OPEN_STEP open[] = {{1, record_open_step<'a'>},
                                  {2, record_open_step<'b'>},
                                  {0, record_open_step<'c'>},
                                  {4, record_open_step<'d', 5>},
                                  {8, record_open_step<'e'>}};
    constexpr CLOSE_STEP close[] = {{8, record_close_step<'e'>},
                                    {1, record_close_step<'a'>},
                                    {0, record_close_step<'*'>},
                                    {4, record_close_step<'d'>},
                                    {2, record_close_step<'b'>}};
    const auto pAd = std::make_unique<VSMP_ADAPTER>();

    EXPECT_EQ(5, run_open_steps(pAd.get(), open));
    run_close_steps(pAd.get(), close);
    run_close_steps(pAd.get(), close);
    EXPECT_EQ((Calls{"a", "b", "c", "d", "-a", "-*", "-d", "-b", "-*"}), calls);
}
