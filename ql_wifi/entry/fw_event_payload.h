// Handlers of firmware events with large payloads. The internal command thread handles captured samples and the
// calibration results of a factory run. The bottom half handles reports on beamforming and transmit power.
#pragma once

#include "ql_wifi/mcu/fw_event.h"
#include "ql_wifi/records/task.h"

extern const CMD_HDLR_ROW event_payload_commands[];
extern const std::span<const FW_EVENT_ROW> fw_event_payload_rows;

// Appends one result of a factory calibration run to the earlier results of the run. item: PRE_CAL_*. After the last
// result (PRE_CAL_RXFI), writes the results of the run to the calibration file, if the EEPROM image is in a file. If
// the image is in flash, the results are not stored.
void ExtEventPreCalStoreProc(VSMP_ADAPTER *, u32 item, std::span<const u8> payload);
