// Logs of a test: RX vectors, radar pulses and calibrations are kept, and printed on demand. They have three
// numberings: ATE_LOG_TYPE_* in commands, ATE_LOG_* in en_log and in an entry, and buffers from 0 on.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

enum : u32 { ATE_LOG_OFF = 0, ATE_LOG_ON = 1, ATE_LOG_DUMP = 2 };
[[nodiscard]] int QL_ATELogOnOff(VSMP_ADAPTER *, u32 type, u32 control, u32 size); // size: entries of a new buffer
[[nodiscard]] int QL_ATEDumpLog(VSMP_ADAPTER *, u32 type);                         // -1: it never had an entry's room
int QL_ATEReleaseLogDump(VSMP_ADAPTER *);

// Refused with -3: no room, or it is being printed. Takes an ATE_LOG_ENTRY's data by its type.
int QL_ATEInsertLog(VSMP_ADAPTER *, const void *data, u32 log_type, u32 length);
