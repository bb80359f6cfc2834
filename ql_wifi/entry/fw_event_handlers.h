// Handlers of the events that the firmware sends by itself, such as log texts, temperature, radar, lost beacons and
// block-ack triggers. Spectrum data and the results of a factory calibration run are only queued here. The internal
// command thread then passes them to the handlers in fw_event_payload.cpp.
#pragma once

#include "ql_wifi/mcu/fw_event.h"

extern const std::span<const FW_EVENT_ROW> fw_event_rows;
