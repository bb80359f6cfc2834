// Firmware events with bulk data: calibration runs and captured samples, which the internal command thread stores, and
// what beamforming and transmit power report.
#pragma once

#include "ql_wifi/mcu/fw_event.h"
#include "ql_wifi/records/task.h"

extern const CMD_HDLR_ROW event_payload_commands[];
extern const std::span<const FW_EVENT_ROW> fw_event_payload_rows;

// One result of a factory run (PRE_CAL_*) behind those before it. The last one stores them all. Always 1.
int ExtEventPreCalStoreProc(VSMP_ADAPTER *, u32 item, std::span<const u8> payload);
