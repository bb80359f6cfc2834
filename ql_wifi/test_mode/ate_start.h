// Clean-up after a factory test, without a new start of the access point. QL_ATEStop() starts the access point
// afterwards. ATEExit() doesn't, because the card closes.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Undoes what the test has changed. Runs all steps, and returns the first error.
Status ate_clean_up_test(VSMP_ADAPTER *);
void mark_test_mode_off(VSMP_ADAPTER *); // makes ate_running() return false
