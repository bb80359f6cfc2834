// Commands to the firmware: beamforming. 0 once the message is on its way.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int CmdPfmuMemAlloc(VSMP_ADAPTER *, u8 su_mu, u8 wlan_idx);
int CmdPfmuMemRelease(VSMP_ADAPTER *, u8 wlan_idx);
int CmdTxBfHwEnableStatusUpdate(VSMP_ADAPTER *, u8 ebf, u8 ibf);
int CmdTxBfTxApplyCtrl(VSMP_ADAPTER *, u8 wlan_idx, u8 ebf, u8 ibf, u8 mu_tx, u8 phase_cal);
int CmdTxBfApClientCluster(VSMP_ADAPTER *, u8 wlan_idx, u8 pfmu_idx);
int CmdTxBfReptClonedStaToNormalSta(VSMP_ADAPTER *, u8 wlan_idx, u8 cli_idx);

constexpr u32 BF_BACKOFF_NUM = 10;
int CmdTxBfTxPwrBackOff(VSMP_ADAPTER *, u8 band, const u8 on[BF_BACKOFF_NUM], const u8 off[BF_BACKOFF_NUM]);
