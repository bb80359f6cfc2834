// Commands to the firmware: beamforming. The functions don't wait for an answer: they fail only if no command was sent.
// If a command reads values, the firmware sends them as an event, which ExtEventBfStatusRead() handles.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// --- which stations are beamformed, and how ---------------------------------------------------------------------
Status CmdTxBfTxApplyCtrl(VSMP_ADAPTER *, u8 wlan_idx, u8 ebf, u8 ibf, u8 mu_tx, u8 phase_cal);
Status CmdTxBfHwEnableStatusUpdate(VSMP_ADAPTER *, u8 ebf, u8 ibf);
Status CmdTxBfAwareCtrl(VSMP_ADAPTER *, u8 on);
Status CmdETxBfAidSetting(VSMP_ADAPTER *, u16 aid);
Status CmdTxBfApClientCluster(VSMP_ADAPTER *, u8 wlan_idx, u8 pfmu_idx);
Status CmdTxBfReptClonedStaToNormalSta(VSMP_ADAPTER *, u8 wlan_idx, u8 cli_idx);
Status CmdETxBfStaRecRead(VSMP_ADAPTER *, u8 wlan_idx);
// Starts or stops the periodic sounding of stations. type: for 0 to 3, the firmware sounds the stations in wlan_idx at
// the given interval. For 4, the firmware chooses stations and interval itself. Fails for any other type.
Status CmdETxBfSoundingPeriodicTriggerCtrl(VSMP_ADAPTER *, u8 enable, u32 interval, u8 type, u8 mu_num,
                                           const u8 wlan_idx[4]);

constexpr u32 BF_BACKOFF_NUM = 10;
Status CmdTxBfTxPwrBackOff(VSMP_ADAPTER *, u8 band, const u8 on[BF_BACKOFF_NUM], const u8 off[BF_BACKOFF_NUM]);

// --- beamforming profiles (PFMU) --------------------------------------------------------------------------------
Status CmdPfmuMemAlloc(VSMP_ADAPTER *, u8 su_mu, u8 wlan_idx);
Status CmdPfmuMemRelease(VSMP_ADAPTER *, u8 wlan_idx);
Status CmdPfmuMemAllocMapRead(VSMP_ADAPTER *);
Status CmdETxBfPfmuProfileTagRead(VSMP_ADAPTER *, u8 pfmu_idx, u8 is_bfer);
Status CmdETxBfPfmuProfileTagWrite(VSMP_ADAPTER *, const u8 tag1[16], const u8 tag2[12], u8 pfmu_idx);
Status CmdETxBfPfmuProfileDataRead(VSMP_ADAPTER *, u8 pfmu_idx, u8 is_bfer, u16 subcarrier);
Status CmdETxBfPfmuProfileDataWrite(VSMP_ADAPTER *, u8 pfmu_idx, u16 subcarrier, const u8 data[20]);
Status CmdETxBfPfmuProfileDataWrite20MAll(VSMP_ADAPTER *, u8 pfmu_idx, const u8 data[512]);
Status CmdETxBfPfmuProfilePnRead(VSMP_ADAPTER *, u8 pfmu_idx);
// Writes the phase noise (PN) of a beamforming profile. pn: 8 bytes if bw is BW_160, else 20 bytes. Fails if bw is
// above BW_160.
Status CmdETxBfPfmuProfilePnWrite(VSMP_ADAPTER *, u8 pfmu_idx, u8 bw, const u8 *pn);

// --- calibration of implicit beamforming ------------------------------------------------------------------------
Status CmdITxBfPhaseCal(VSMP_ADAPTER *, u8 group, u8 group_l_m_h, u8 sx2, u8 value1, u8 value2);
// Sends the phases that the driver has stored for a channel group. Fails if `group` is above 8.
Status CmdITxBfPhaseComp(VSMP_ADAPTER *, u8 bw, u8 value, u8 band, u8 group, u8 read_from_e2p, u8 value2);
Status CmdTxBfLnaGain(VSMP_ADAPTER *, u8 gain);
