// Handles the firmware's reports on transmit power. There are three kinds of reports. The power settings are printed.
// The table of power offsets and the flag for external power amplifiers are stored.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

void handle_tx_power_report(VSMP_ADAPTER *, std::span<const u8> payload);
