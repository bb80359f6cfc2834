// Downloads the ROM patch and the firmware when the card starts, and stops the firmware when the card stops.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// After an error of NICLoadRomPatch() or NICLoadFirmware(), the caller can reset the chip's processors and try again.
Status NICLoadRomPatch(VSMP_ADAPTER *);
Status NICLoadFirmware(VSMP_ADAPTER *);
void NICEraseRomPatch(VSMP_ADAPTER *);
void NICEraseFirmware(VSMP_ADAPTER *);
// Stops the firmware if it is running, so that the processors run the ROM code again.
void NICRestartFirmware(VSMP_ADAPTER *);

void FwdlHookInit(VSMP_ADAPTER *); // sets the functions of CHIP_OPS for the download

// --- commands of the download -----------------------------------------------------------------------------------
// Most of these commands also return an error if the chip refuses them. These commands don't:
// - QlCmdPatchSemGet() only stores the chip's answer.
// - QlCmdRestartDLReq() only logs the chip's answer.
// - QlCmdFwScatter() and QlCmdFwScatters() don't wait for an answer.
Status QlCmdAddressLenReq(VSMP_ADAPTER *, u32 address, u32 length, u32 data_mode);
Status QlCmdFwScatter(VSMP_ADAPTER *, std::span<const u8> data, u32 index);
// Sends a section of the image in as many packets as necessary.
Status QlCmdFwScatters(VSMP_ADAPTER *, std::span<const u8> data);
Status QlCmdFwStartReq(VSMP_ADAPTER *, u32 override_option, u32 address);
// Requests the patch semaphore (get: 1) or releases it (get: 0). Stores the chip's answer in ctl.patch_sem_status.
Status QlCmdPatchSemGet(VSMP_ADAPTER *, u32 get);
Status QlCmdPatchFinishReq(VSMP_ADAPTER *);
Status QlCmdRestartDLReq(VSMP_ADAPTER *);
Status QlCmdHIFLoopBackTest(VSMP_ADAPTER *, u16 start, u16 flag);
// Does nothing, and succeeds: this chip has power whenever the card has power.
inline Status QlCmdPowerOnWiFiSys(VSMP_ADAPTER *) { return STATUS_OK; }
