/*
 * Both setters return 1 and both resets return 0, without loading or clearing a power table.
 */
#include "ql_wifi/embedded/common/power_limits.h"

int VSMPSetSingleSKUParameters(VSMP_ADAPTER *) { return 1; }
int VSMPSetBfBackOffParameters(VSMP_ADAPTER *) { return 1; }
int VSMPResetSingleSKUParameters(VSMP_ADAPTER *) { return 0; }
int VSMPResetBfBackOffTable(VSMP_ADAPTER *) { return 0; }
