#include "ql_wifi/embedded/common/commands/cmm_cfg.h"

int vsmp_set_channel(VSMP_ADAPTER *, WDEV *, u8) { return TRUE; }
int Set_RadioOn_Proc(VSMP_ADAPTER *, char *) { return TRUE; }
