/*
 * Both restore calls return STATUS_OK without sending calibration data.
 */
#include "ql_wifi/mcu/cmd_cal_restore.h"

int QlCmdPreCalReStoreProc(VSMP_ADAPTER *, std::span<const u8>) { return STATUS_OK; }
int QlCmdCalReStoreFromFileProc(VSMP_ADAPTER *, u32) { return STATUS_OK; }
