// Clean-up after a factory test, without a new start of the access point. QL_ATEStop() starts the access point
// afterwards. ATEExit() doesn't, because the card closes.
#pragma once

struct VSMP_ADAPTER;

// Undoes what the test has changed. Runs all steps, and returns the first error.
[[nodiscard]] int ate_clean_up_test(VSMP_ADAPTER *);
void mark_test_mode_off(VSMP_ADAPTER *); // makes ate_running() return false
