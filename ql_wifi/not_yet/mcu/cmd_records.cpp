#include "ql_wifi/mcu/cmd_records.h"

int CmdExtStaRecUpdate(VSMP_ADAPTER *, STA_REC_CFG) { return 0; }
int CmdExtStaRecBaUpdate(VSMP_ADAPTER *, STA_REC_BA_CFG) { return 0; }
int CmdExtBssInfoUpdate(VSMP_ADAPTER *, BSS_INFO_ARGUMENT) { return 0; }
int CmdExtDevInfoUpdate(VSMP_ADAPTER *, u8, const u8 *, u8, u8, u32) { return 0; }
