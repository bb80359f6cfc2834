#include "ql_wifi/test_mode/ate_backup.h"

#include "ql_wifi/records/adapter.h"

int QlTestModeBkCr(VSMP_ADAPTER *, u32, u32) { return 0; }
int QlTestModeRestoreCr(VSMP_ADAPTER *, u32) { return 0; }
