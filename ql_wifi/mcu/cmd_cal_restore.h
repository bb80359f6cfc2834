// Commands to the firmware: calibration that was stored when the card was made.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

int QlCmdPreCalReStoreProc(VSMP_ADAPTER *, std::span<const u8> stored); // records, one behind the other
int QlCmdCalReStoreFromFileProc(VSMP_ADAPTER *, u32 item);              // 0: the PA trim of the EEPROM image
