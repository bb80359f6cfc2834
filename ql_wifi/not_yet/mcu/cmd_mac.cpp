#include "ql_wifi/mcu/cmd_mac.h"

int QlCmdEdcaParameterSet(VSMP_ADAPTER *, CMD_EDCA) { return 0; }
int QlCmdGetEdca(VSMP_ADAPTER *, CMD_EDCA *) { return 0; }
int QlCmdSlotTimeSet(VSMP_ADAPTER *, u8, u8, u8, u16, u8) { return 0; }
int QlCmdUpdateProtect(VSMP_ADAPTER *, const void *) { return 0; }
int QlCmdSetDbdcCtrl(VSMP_ADAPTER *, DBDC_BAND_CTRL *) { return 0; }
int QlCmdGetDbdcCtrl(VSMP_ADAPTER *, DBDC_BAND_CTRL *) { return 0; }
int QlCmdSetMacTxRx(VSMP_ADAPTER *, u8, u8) { return 0; }
int QlCmdGetTsfTime(VSMP_ADAPTER *, u8, u32 *) { return 0; }
int CmdExtSetTmrCR(VSMP_ADAPTER *, u8, u8) { return 0; }
int CmdAutoBATrigger(VSMP_ADAPTER *, u8, u32) { return 0; }
int CmdRxHdrTransUpdate(VSMP_ADAPTER *, u8, u8, u8, u8, u8) { return 0; }
int CmdRxHdrTransBLUpdate(VSMP_ADAPTER *, u32, u8, u32) { return 0; }
int CmdMcastCloneEnable(VSMP_ADAPTER *, u8, u8) { return 0; }
u8 CmdMcastEntryInsert(VSMP_ADAPTER *, const u8 *, u8, u8, const u8 *, NetDevice *, u8) { return 0; }
u8 CmdMcastEntryDelete(VSMP_ADAPTER *, const u8 *, u8, const u8 *, NetDevice *, u8) { return 0; }
int QlCmdMuarConfigSet(VSMP_ADAPTER *, const CMD_MUAR *) { return 0; }
int QlCmdExtPmStateCtrl(VSMP_ADAPTER *, PM_STATE_CFG) { return 0; }
int QlCmdExtGreenAPOnOffCtrl(VSMP_ADAPTER *, u32) { return 0; }
int QlCmdWifiHifCtrl(VSMP_ADAPTER *, u8, u8, void *) { return 0; }
int QlCmdThermalProtect(VSMP_ADAPTER *, u8, s8, u8, s8, u32, u8, s8, u8) { return 0; }
int QlCmdThermalProtectAdmitDuty(VSMP_ADAPTER *, u32, u32, u32, u32) { return 0; }
