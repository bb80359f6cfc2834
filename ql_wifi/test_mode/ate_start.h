// The two steps that end a factory test, for the card's close: unlike the stop command they start no access point.
#pragma once

struct VSMP_ADAPTER;

[[nodiscard]] int ate_clean_up_test(VSMP_ADAPTER *); // 0, or what could not be ended
void mark_test_mode_off(VSMP_ADAPTER *);             // ate_running() is false from here on
