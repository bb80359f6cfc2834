/*
 * Push-button handling is idle: button checks do nothing, and the PBC, scan and profile-retry
 * timeouts pass without effect.
 */
#include "ql_wifi/embedded/common/wps/wsc_pbc.h"

#include "ql_wifi/embedded/common/wps/wsc.h"

void WSC_HDR_BTN_Init(VSMP_ADAPTER *) {}
void WSC_HDR_BTN_CheckHandler(VSMP_ADAPTER *) {}
void WscPBCTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *) {}
void WscScanTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *) {}
void WscProfileRetryTimeout(VSMP_ADAPTER *, WSC_CTRL *) {}
