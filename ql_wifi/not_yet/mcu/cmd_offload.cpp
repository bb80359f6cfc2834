#include "ql_wifi/mcu/cmd_offload.h"

int QlCmdBcnOffloadSet(VSMP_ADAPTER *, BCN_OFFLOAD) { return STATUS_OK; }
int QlCmdGetTxStatistic(VSMP_ADAPTER *, u32, u8, TX_STATISTIC *) { return STATUS_OK; }
int QlCmdGetThermalSensorResult(VSMP_ADAPTER *, u8, u32 *) { return STATUS_OK; }
int QlCmdPktBudgetCtrl(VSMP_ADAPTER *, u8, u16, u8) { return STATUS_OK; }
int DuvozLedEnhanceOP(VSMP_ADAPTER *, u8, u8, u8, u8, u8, u8, u8, u8) { return STATUS_OK; }
