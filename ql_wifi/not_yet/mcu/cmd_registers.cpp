#include "ql_wifi/mcu/cmd_registers.h"

int CmdExtGeneralTestOn(VSMP_ADAPTER *, u8) { return STATUS_OK; }
int CmdExtGeneralTestMode(VSMP_ADAPTER *, u8, u8) { return STATUS_OK; }
int rlmCalCacheApply(VSMP_ADAPTER *, RLM_CAL_CACHE *) { return STATUS_OK; }
