/*
 * Partial scan setup returns at once without preparing a scan.
 */
#include "ql_wifi/embedded/common/scan.h"

void PartialScanInit(VSMP_ADAPTER *) {}
