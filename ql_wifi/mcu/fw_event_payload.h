// Firmware events whose data is stored: their work is done by the internal command thread.
#pragma once

#include "ql_wifi/records/task.h"

extern const CMD_HDLR_ROW event_payload_commands[];
