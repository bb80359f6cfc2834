/*
 * Reads no profile, keeps the settings as they are and returns STATUS_OK.
 */
#include "ql_wifi/embedded/common/cmm_profile.h"

int VSMPReadParametersHook(VSMP_ADAPTER *) { return STATUS_OK; }
