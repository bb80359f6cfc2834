#include "ql_wifi/entry/exports.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mcu/cmd_register.h"

int VsmpOsMemIORead(VSMP_ADAPTER *pAd, u32 offset, u32 *value)
{
    *value = reg_read(pAd, offset);
    return 0;
}

int VsmpOsRfRead(VSMP_ADAPTER *pAd, u32 rf_idx, u32 offset, u32 *value)
{
    return QlCmdRFRegAccessRead(pAd, rf_idx, offset, value);
}

int VsmpOsRfTest() { return 0; }

// Other kernel modules link against these two functions. The driver supports no packet hooks, so both always fail.
int VsmpOsTxRxHookRegister(void *) { return -1; }
int VsmpOsTxRxHookUnRegister(void *) { return -1; }
