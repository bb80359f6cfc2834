/*
 * Answers TRUE to the radio-on command without parsing its argument.
 */
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"

int Set_RadioOn_Proc(VSMP_ADAPTER *, char *) { return TRUE; }
