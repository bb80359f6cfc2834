// Handles the firmware's reports on transmit power: prints the power settings, and stores the compensation table and
// the flag for external power amplifiers.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

void handle_tx_power_report(VSMP_ADAPTER *, std::span<const u8> payload);
