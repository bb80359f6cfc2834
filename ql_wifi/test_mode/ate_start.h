// The two steps that end a factory test. When the card closes, only these steps run. QL_ATEStop() also starts the
// access point again.
#pragma once

struct VSMP_ADAPTER;

[[nodiscard]] int ate_clean_up_test(VSMP_ADAPTER *); // runs all steps, and returns the first error
void mark_test_mode_off(VSMP_ADAPTER *);             // ate_running() returns false afterwards
