#include "ql_wifi/mcu/cmd_txbf.h"

int CmdPfmuMemAlloc(VSMP_ADAPTER *, u8, u8) { return 0; }
int CmdPfmuMemRelease(VSMP_ADAPTER *, u8) { return 0; }
int CmdTxBfHwEnableStatusUpdate(VSMP_ADAPTER *, u8, u8) { return 0; }
int CmdTxBfTxApplyCtrl(VSMP_ADAPTER *, u8, u8, u8, u8, u8) { return 0; }
int CmdTxBfApClientCluster(VSMP_ADAPTER *, u8, u8) { return 0; }
int CmdTxBfReptClonedStaToNormalSta(VSMP_ADAPTER *, u8, u8) { return 0; }
int CmdTxBfTxPwrBackOff(VSMP_ADAPTER *, u8, const u8 *, const u8 *) { return 0; }
