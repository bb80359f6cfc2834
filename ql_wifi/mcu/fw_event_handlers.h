// What the firmware reports by itself, as far as no other part of the driver brings the row.
#pragma once

#include "ql_wifi/mcu/fw_event.h"

extern const std::span<const FW_EVENT_ROW> fw_event_rows;
