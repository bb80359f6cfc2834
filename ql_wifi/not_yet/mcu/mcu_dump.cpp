#include "ql_wifi/mcu/mcu_dump.h"

int show_fdb_n9_log(VSMP_ADAPTER *, const char *) { return TRUE; }
int show_fdb_cr4_log(VSMP_ADAPTER *, const char *) { return TRUE; }
