/*
 * Partial scan setup leaves the adapter as it was.
 */
#include "ql_wifi/embedded/common/channels/scan.h"

void PartialScanInit(VSMP_ADAPTER *) {}
