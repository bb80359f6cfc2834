#include "ql_wifi/test_mode/ate.h"

void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *, u32) {}
