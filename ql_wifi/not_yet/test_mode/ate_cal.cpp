#include "ql_wifi/test_mode/ate_cal.h"

int QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *, u32) { return 0; }
