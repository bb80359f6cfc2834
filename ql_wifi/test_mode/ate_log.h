// Logs of a test: RX vectors, radar pulses and recalibrations are stored, and printed by a command. Each of these three
// logs has three numbers: ATE_LOG_TYPE_* in commands, ATE_LOG_* in en_log and in an entry, and its index in LogCb.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

enum : u32 { ATE_LOG_OFF = 0, ATE_LOG_ON = 1, ATE_LOG_DUMP = 2 };
// size: number of entries for a new buffer, if the log has none yet.
[[nodiscard]] int QL_ATELogOnOff(VSMP_ADAPTER *, u32 type, u32 control, u32 size);
[[nodiscard]] int QL_ATEDumpLog(VSMP_ADAPTER *, u32 type); // returns -1 if the log has no buffer, or is being printed
int QL_ATEReleaseLogDump(VSMP_ADAPTER *);

// Stores an entry. data: the member of ATE_LOG_ENTRY that belongs to log_type (ATE_LOG_*). Returns 0, or -3 if there is
// no room or the log is being printed.
int QL_ATEInsertLog(VSMP_ADAPTER *, const void *data, u32 log_type, u32 length);
