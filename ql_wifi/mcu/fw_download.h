// ROM patch and firmware: downloaded at an open, stopped at a close.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// 0, or a status: the step failed, and a reset of the processors may help.
int NICLoadRomPatch(VSMP_ADAPTER *);
int NICLoadFirmware(VSMP_ADAPTER *);
void NICEraseRomPatch(VSMP_ADAPTER *);
void NICEraseFirmware(VSMP_ADAPTER *);
void NICRestartFirmware(VSMP_ADAPTER *); // back to the ROM code

void FwdlHookInit(VSMP_ADAPTER *); // the download's slots among the chip's hooks

// --- what the ROM code understands: 0, or the step failed or was refused ----------------------------------------
[[nodiscard]] int QlCmdAddressLenReq(VSMP_ADAPTER *, u32 address, u32 length, u32 data_mode);
[[nodiscard]] int QlCmdFwScatter(VSMP_ADAPTER *, std::span<const u8> data, u32 index);
[[nodiscard]] int QlCmdFwScatters(VSMP_ADAPTER *, std::span<const u8> data); // a section, in as many pieces as it takes
[[nodiscard]] int QlCmdFwStartReq(VSMP_ADAPTER *, u32 override_option, u32 address);
[[nodiscard]] int QlCmdPatchSemGet(VSMP_ADAPTER *, u32 get); // 1 get, 0 release: the outcome is ctl.patch_sem_status
[[nodiscard]] int QlCmdPatchFinishReq(VSMP_ADAPTER *);
[[nodiscard]] int QlCmdRestartDLReq(VSMP_ADAPTER *);
[[nodiscard]] int QlCmdHIFLoopBackTest(VSMP_ADAPTER *, u16 start, u16 flag);
inline int QlCmdPowerOnWiFiSys(VSMP_ADAPTER *) { return STATUS_OK; } // this chip has power as soon as the card has
