// Handlers of firmware events with large payloads. Calibration results of a factory run and captured samples are
// handled in the internal command thread, reports on beamforming and transmit power directly in the bottom half.
#pragma once

#include "ql_wifi/mcu/fw_event.h"
#include "ql_wifi/records/task.h"

extern const CMD_HDLR_ROW event_payload_commands[];
extern const std::span<const FW_EVENT_ROW> fw_event_payload_rows;

// Appends one result of a factory calibration run to the earlier results of the run. item: PRE_CAL_*. After the last
// result, writes all of them to the calibration file, if the EEPROM image is in a file. In flash mode, the driver does
// not store them. Always returns 1.
int ExtEventPreCalStoreProc(VSMP_ADAPTER *, u32 item, std::span<const u8> payload);
