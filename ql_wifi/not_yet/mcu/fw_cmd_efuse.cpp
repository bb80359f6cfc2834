#include "ql_wifi/mcu/fw_cmd_efuse.h"

int QlCmdEfuseAccessRead(VSMP_ADAPTER *, u16, u8 *, u32 *) { return STATUS_FAIL; }
int QlCmdEfuseAccessWrite(VSMP_ADAPTER *, u16, const u8 *) { return STATUS_FAIL; }
int QlCmdEfuseFreeBlockCount(VSMP_ADAPTER *, u32, u32 *) { return STATUS_FAIL; }
int QlCmdEfusBufferModeSet(VSMP_ADAPTER *, u8) { return STATUS_OK; }
