// The halves of a test's end, for the card's close: nothing begins again behind them.
#pragma once

struct VSMP_ADAPTER;

[[nodiscard]] int end_test(VSMP_ADAPTER *); // 0, or what could not be ended
void leave_test_mode(VSMP_ADAPTER *);       // the others see an access point from here on
