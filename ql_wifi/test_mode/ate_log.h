// Logs of a test: RX vectors, radar pulses and recalibrations are stored, and a command prints them. Each of these
// three logs has three numbers: ATE_LOG_TYPE_* in commands, ATE_LOG_* in en_log and in an entry, and its index in
// LogCb.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

enum : u32 { ATE_LOG_OFF = 0, ATE_LOG_ON = 1, ATE_LOG_DUMP = 2 };
// Switches a log on or off, or prints its new entries. type: ATE_LOG_TYPE_*. control: ATE_LOG_OFF, ATE_LOG_ON or
// ATE_LOG_DUMP. size: number of entries of the buffer that ATE_LOG_ON allocates if the log has no buffer yet.
bool QL_ATELogOnOff(VSMP_ADAPTER *, u32 type, u32 control, u32 size);
// Prints the new entries of a log. Returns false if the log has no buffer, or is already being printed.
bool QL_ATEDumpLog(VSMP_ADAPTER *, u32 type);
void QL_ATEReleaseLogDump(VSMP_ADAPTER *);

// Stores an entry in a log. data: the member of ATE_LOG_ENTRY that belongs to log_type (ATE_LOG_*). The entry is lost
// if the log has no buffer, is full, or is being printed.
void QL_ATEInsertLog(VSMP_ADAPTER *, const void *data, u32 log_type, u32 length);
