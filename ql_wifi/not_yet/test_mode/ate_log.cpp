#include "ql_wifi/test_mode/ate_log.h"

#include "ql_wifi/records/adapter.h"

int QL_ATELogOnOff(VSMP_ADAPTER *, u32, u32, u32) { return 0; }
int QL_ATEDumpLog(VSMP_ADAPTER *, u32) { return 0; }
int QL_ATEReleaseLogDump(VSMP_ADAPTER *) { return 0; }
int QL_ATEInsertLog(VSMP_ADAPTER *, const void *, u32, u32) { return 0; }
