#include "ql_wifi/mcu/fw_event_handlers.h"
constinit const std::span<const FW_EVENT_ROW> fw_event_rows{};
