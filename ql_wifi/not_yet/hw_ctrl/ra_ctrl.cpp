/*
 * Leaves the station's rate adaptation state as it was.
 */
#include "ql_wifi/hw_ctrl/ra_ctrl.h"

void RAInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *) {}
