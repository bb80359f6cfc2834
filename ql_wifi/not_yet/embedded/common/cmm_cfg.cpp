/*
 * Reports 2.4 GHz RF capability for any mode and answers TRUE to channel changes.
 */
#include "ql_wifi/embedded/common/cmm_cfg.h"

#include "ql_wifi/records/hdev.h"

u8 wmode_2_rfic(u8) { return RF_CAP_2G; }
int vsmp_set_channel(VSMP_ADAPTER *, WDEV *, u8) { return TRUE; }
