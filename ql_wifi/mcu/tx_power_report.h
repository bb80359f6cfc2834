// What the firmware tells of transmit power: its state for a person, a table and a flag for the driver.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

void handle_tx_power_report(VSMP_ADAPTER *, std::span<const u8> payload);
