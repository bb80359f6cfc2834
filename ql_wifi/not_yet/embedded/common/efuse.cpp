/*
 * Returns 1 without writing the output word, which keeps its old value.
 */
#include "ql_wifi/embedded/common/efuse.h"

int vsmp_ee_efuse_read16(VSMP_ADAPTER *, u16, u16 *) { return 1; }
