// Commands to the firmware: beamforming. 0 once the message is on its way: nothing here waits. Values that are read
// come back as an event, which is printed.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// --- who is beamformed, and how ---------------------------------------------------------------------------------
[[nodiscard]] int CmdTxBfTxApplyCtrl(VSMP_ADAPTER *, u8 wlan_idx, u8 ebf, u8 ibf, u8 mu_tx, u8 phase_cal);
[[nodiscard]] int CmdTxBfHwEnableStatusUpdate(VSMP_ADAPTER *, u8 ebf, u8 ibf);
[[nodiscard]] int CmdTxBfAwareCtrl(VSMP_ADAPTER *, u8 on);
[[nodiscard]] int CmdETxBfAidSetting(VSMP_ADAPTER *, u16 aid);
[[nodiscard]] int CmdTxBfApClientCluster(VSMP_ADAPTER *, u8 wlan_idx, u8 pfmu_idx);
[[nodiscard]] int CmdTxBfReptClonedStaToNormalSta(VSMP_ADAPTER *, u8 wlan_idx, u8 cli_idx);
[[nodiscard]] int CmdETxBfStaRecRead(VSMP_ADAPTER *, u8 wlan_idx);
// Types 0 to 3 sound the four stations again and again, type 4 leaves them to the firmware. 2: another type.
[[nodiscard]] int CmdETxBfSoundingPeriodicTriggerCtrl(VSMP_ADAPTER *, u8 enable, u32 interval, u8 type, u8 mu_num,
                                                      const u8 wlan_idx[4]);

constexpr u32 BF_BACKOFF_NUM = 10;
[[nodiscard]] int CmdTxBfTxPwrBackOff(VSMP_ADAPTER *, u8 band, const u8 on[BF_BACKOFF_NUM],
                                      const u8 off[BF_BACKOFF_NUM]);

// --- profiles (PFMU) --------------------------------------------------------------------------------------------
[[nodiscard]] int CmdPfmuMemAlloc(VSMP_ADAPTER *, u8 su_mu, u8 wlan_idx);
[[nodiscard]] int CmdPfmuMemRelease(VSMP_ADAPTER *, u8 wlan_idx);
[[nodiscard]] int CmdPfmuMemAllocMapRead(VSMP_ADAPTER *);
[[nodiscard]] int CmdETxBfPfmuProfileTagRead(VSMP_ADAPTER *, u8 pfmu_idx, u8 is_bfer);
[[nodiscard]] int CmdETxBfPfmuProfileTagWrite(VSMP_ADAPTER *, const u8 tag1[16], const u8 tag2[12], u8 pfmu_idx);
[[nodiscard]] int CmdETxBfPfmuProfileDataRead(VSMP_ADAPTER *, u8 pfmu_idx, u8 is_bfer, u16 subcarrier);
[[nodiscard]] int CmdETxBfPfmuProfileDataWrite(VSMP_ADAPTER *, u8 pfmu_idx, u16 subcarrier, const u8 data[20]);
[[nodiscard]] int CmdETxBfPfmuProfileDataWrite20MAll(VSMP_ADAPTER *, u8 pfmu_idx, const u8 data[512]);
[[nodiscard]] int CmdETxBfPfmuProfilePnRead(VSMP_ADAPTER *, u8 pfmu_idx);
[[nodiscard]] int CmdETxBfPfmuProfilePnWrite(VSMP_ADAPTER *, u8 pfmu_idx, u8 bw,
                                             const u8 *pn); // 20 bytes; 8 for bw 3. 1: bw above it

// --- calibration of implicit beamforming ------------------------------------------------------------------------
[[nodiscard]] int CmdITxBfPhaseCal(VSMP_ADAPTER *, u8 group, u8 group_l_m_h, u8 sx2, u8 value1, u8 value2);
// Sends the adapter's phases of the group. 1: there is no such group.
[[nodiscard]] int CmdITxBfPhaseComp(VSMP_ADAPTER *, u8 bw, u8 value, u8 band, u8 group, u8 read_from_e2p, u8 value2);
[[nodiscard]] int CmdTxBfLnaGain(VSMP_ADAPTER *, u8 gain);
