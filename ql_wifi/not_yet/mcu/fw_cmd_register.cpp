#include "ql_wifi/mcu/fw_cmd_register.h"

int QlCmdRFRegAccessRead(VSMP_ADAPTER *, u32, u32, u32 *value)
{
    *value = 0;
    return STATUS_OK;
}
