/*
 * The two feature checks and the EDCCA command change nothing.
 */
#include "ql_wifi/embedded/common/commands/feature_ctrl.h"

void red_is_enabled(VSMP_ADAPTER *) {}
void cp_support_is_enabled(VSMP_ADAPTER *) {}
void EDCCACtrlCmd(VSMP_ADAPTER *, u8, u8) {}
