/*
 * Credentials are not stored: the port and client configurations, the profile and the dat file
 * stay as they were.
 */
#include "ql_wifi/embedded/common/wps/wsc_config.h"

void WscWriteConfToPortCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *) {}
void WscWriteConfToApCliCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *) {}
void WscCreateProfileFromCfg(VSMP_ADAPTER *, u32, WSC_CTRL *, WSC_PROFILE *) {}
void WscUpdatePortCfgTimeout(VSMP_ADAPTER *, WSC_CTRL *) {}
void WscWriteConfToDatFile(VSMP_ADAPTER *) {}
