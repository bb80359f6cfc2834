// The two steps that end a factory test when the card closes. Unlike QL_ATEStop(), they don't start the access point
// again.
#pragma once

struct VSMP_ADAPTER;

[[nodiscard]] int ate_clean_up_test(VSMP_ADAPTER *); // runs all steps, and returns the first error
void mark_test_mode_off(VSMP_ADAPTER *);             // ate_running() returns false afterwards
