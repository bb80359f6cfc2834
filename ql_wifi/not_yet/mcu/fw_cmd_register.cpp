#include "ql_wifi/mcu/fw_cmd_register.h"

int QlCmdRFRegAccessRead(VSMP_ADAPTER *, u32, u32, u32 *value)
{
    *value = 0;
    return STATUS_OK;
}
int rlmCalCacheApply(VSMP_ADAPTER *, RLM_CAL_CACHE *) { return STATUS_OK; }
int CmdExtGeneralTestOn(VSMP_ADAPTER *, u8) { return STATUS_OK; }
int CmdExtGeneralTestMode(VSMP_ADAPTER *, u8, u8) { return STATUS_OK; }
