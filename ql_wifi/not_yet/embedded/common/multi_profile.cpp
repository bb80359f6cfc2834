/*
 * The exit call releases nothing and leaves the adapter unchanged.
 */
#include "ql_wifi/embedded/common/multi_profile.h"

void multi_profile_exit(VSMP_ADAPTER *) {}
