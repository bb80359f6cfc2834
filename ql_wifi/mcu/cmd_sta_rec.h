// What the firmware knows of a station: a record that the interfaces' life changes, and its block-ack agreements.
// Each returns the firmware's own status, 1 when there was no usable answer, or 3: no message. Both wait.
#pragma once

#include "ql_wifi/mcu/cmd_elements.h"
#include "ql_wifi/records/chip.h"

// A record that is refused goes out again once the firmware has taken the station as disconnected.
[[nodiscard]] int CmdExtStaRecUpdate(VSMP_ADAPTER *, STA_REC_CFG);
[[nodiscard]] int CmdExtStaRecBaUpdate(VSMP_ADAPTER *, STA_REC_BA_CFG);
