#include "ql_wifi/mcu/cmd_wtbl.h"

int CmdExtWtblUpdate(VSMP_ADAPTER *, u8, u8, void *, u16) { return 0; }
int WtblDwSet(VSMP_ADAPTER *, u8, u8, u8, u32, u32) { return 0; }
u32 WtblDwQuery(VSMP_ADAPTER *, u8, u8, u8) { return 0; }
