#include "ql_wifi/mcu/cmd_txbf.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

enum : u8 { // first byte of each EXT_CMD_ID_BF_ACTION command
    BF_ACTION_SOUNDING_OFF = 0,
    BF_ACTION_SOUNDING_ON = 1,
    BF_ACTION_TX_APPLY_CTRL = 2,
    BF_ACTION_PFMU_MEM_ALLOC = 3,
    BF_ACTION_PFMU_MEM_RELEASE = 4,
    BF_ACTION_PFMU_TAG_READ = 5,
    BF_ACTION_PFMU_TAG_WRITE = 6,
    BF_ACTION_PFMU_DATA_READ = 7,
    BF_ACTION_PFMU_DATA_WRITE = 8,
    BF_ACTION_PFMU_PN_READ = 9,
    BF_ACTION_PFMU_PN_WRITE = 10,
    BF_ACTION_PFMU_MEM_ALLOC_MAP_READ = 11,
    BF_ACTION_AID_SET = 12,
    BF_ACTION_STA_REC_READ = 13,
    BF_ACTION_PHASE_CAL = 14,
    BF_ACTION_PHASE_COMP = 15,
    BF_ACTION_LNA_GAIN = 16,
    BF_ACTION_PFMU_DATA_WRITE_20M_ALL = 17,
    BF_ACTION_APCLIENT_CLUSTER = 18,
    BF_ACTION_AWARE_CTRL = 19,
    BF_ACTION_HW_ENABLE_STATUS_UPDATE = 20,
    BF_ACTION_REPT_CLONED_STA_TO_NORMAL_STA = 21,
};

static constexpr FwOp kBfAction = fw_send_only_op(EXT_CMD_ID_BF_ACTION);

// Payload of most commands: the action (BF_ACTION_*), then its arguments.
using BfAction = std::array<u8, 4>;

// --- which stations are beamformed, and how ---------------------------------------------------------------------

Status CmdTxBfTxApplyCtrl(VSMP_ADAPTER *pAd, u8 wlan_idx, u8 ebf, u8 ibf, u8 mu_tx, u8 phase_cal)
{
    LOG(LOG_FW, LOG_TRACE, "%s: TxBf Tx Apply ucWLanId = %d, fgETxBf = %d, fgITxBf = %d, fgMuTxBf = %d", __func__,
        wlan_idx, ebf, ibf, mu_tx);
    return send_cmd(pAd, __func__, kBfAction,
                    std::array<u8, 8>{BF_ACTION_TX_APPLY_CTRL, wlan_idx, ebf, ibf, mu_tx, phase_cal});
}

Status CmdTxBfHwEnableStatusUpdate(VSMP_ADAPTER *pAd, u8 ebf, u8 ibf)
{
    LOG(LOG_FW, LOG_TRACE, "%s: fgEBfHwEnable = %d, fgIBfHwEnable = %d", __func__, ebf, ibf);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_HW_ENABLE_STATUS_UPDATE, ebf, ibf});
}

Status CmdTxBfAwareCtrl(VSMP_ADAPTER *pAd, u8 on)
{
    LOG(LOG_FW, LOG_TRACE, "%s: fgBfAwareCtrl = %d", __func__, on);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_AWARE_CTRL, on});
}

Status CmdETxBfAidSetting(VSMP_ADAPTER *pAd, u16 aid)
{
    LOG(LOG_FW, LOG_TRACE, "%s: Aid = %d", __func__, aid);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_AID_SET, 0, u8(aid), u8(aid >> 8)});
}

Status CmdTxBfApClientCluster(VSMP_ADAPTER *pAd, u8 wlan_idx, u8 pfmu_idx)
{
    LOG(LOG_FW, LOG_TRACE, "%s: ucWlanIdx = %d, ucPfmuIdx = %d", __func__, wlan_idx, pfmu_idx);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_APCLIENT_CLUSTER, 0, wlan_idx, pfmu_idx});
}

Status CmdTxBfReptClonedStaToNormalSta(VSMP_ADAPTER *pAd, u8 wlan_idx, u8 cli_idx)
{
    LOG(LOG_FW, LOG_TRACE, "%s: ucWlanIdx = %d, ucCliIdx = %d", __func__, wlan_idx, cli_idx);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_REPT_CLONED_STA_TO_NORMAL_STA, 0, wlan_idx, cli_idx});
}

Status CmdETxBfStaRecRead(VSMP_ADAPTER *pAd, u8 wlan_idx)
{
    LOG(LOG_FW, LOG_TRACE, "%s: WLAN ID = %d", __func__, wlan_idx);
    return send_cmd(pAd, __func__, kBfAction, std::array<u8, 8>{BF_ACTION_STA_REC_READ, wlan_idx});
}

struct BfSounding {
    u8 action, type, mu_num, reserved3;
    u8 wlan_idx[4];
    le32 interval;
};
WIRE_SIZE(BfSounding, 12);

Status CmdETxBfSoundingPeriodicTriggerCtrl(VSMP_ADAPTER *pAd, u8 enable, u32 interval, u8 type, u8 mu_num,
                                           const u8 wlan_idx[4])
{
    constexpr u8 by_firmware = 4;
    constexpr Status refused = Status(2);
    constexpr FwOp op{.ext = EXT_CMD_ID_BF_ACTION, .flags = FW_SEND_ONLY, .log = LOG_TRACE};
    LOG(LOG_FW, LOG_TRACE, "%s: Sounding trigger enable = %d", __func__, enable);
    if (type > by_firmware)
        return refused;
    BfSounding cmd{};
    if (enable) {
        cmd.action = BF_ACTION_SOUNDING_ON;
        cmd.type = type;
    }
    if (enable && type < by_firmware) {
        cmd.mu_num = mu_num;
        os_move_mem(cmd.wlan_idx, wlan_idx, sizeof cmd.wlan_idx);
        cmd.interval = interval;
    }
    return send_cmd(pAd, __func__, op, cmd);
}

struct BfPowerBackOff {
    u8 action, band, reserved2[2];
    u8 on[BF_BACKOFF_NUM], reserved14[2];
    u8 off[BF_BACKOFF_NUM], reserved26[2];
};
WIRE_SIZE(BfPowerBackOff, 28);

Status CmdTxBfTxPwrBackOff(VSMP_ADAPTER *pAd, u8 band, const u8 on[BF_BACKOFF_NUM], const u8 off[BF_BACKOFF_NUM])
{
    constexpr u8 tx_power_action_bf_backoff = 3;
    LOG(LOG_FW, LOG_TRACE, "%s: ucBand = %d", __func__, band);
    BfPowerBackOff cmd{.action = tx_power_action_bf_backoff, .band = band};
    os_move_mem(cmd.on, on, sizeof cmd.on);
    os_move_mem(cmd.off, off, sizeof cmd.off);
    return send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_TX_POWER_FEATURE_CTRL), cmd);
}

// --- beamforming profiles (PFMU) --------------------------------------------------------------------------------

Status CmdPfmuMemAlloc(VSMP_ADAPTER *pAd, u8 su_mu, u8 wlan_idx)
{
    LOG(LOG_FW, LOG_INFO, "%s: ucWlanId = %d", __func__, wlan_idx);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_PFMU_MEM_ALLOC, su_mu, wlan_idx});
}

Status CmdPfmuMemRelease(VSMP_ADAPTER *pAd, u8 wlan_idx)
{
    LOG(LOG_FW, LOG_TRACE, "%s: ucWlanId = %d", __func__, wlan_idx);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_PFMU_MEM_RELEASE, wlan_idx});
}

Status CmdPfmuMemAllocMapRead(VSMP_ADAPTER *pAd)
{
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_PFMU_MEM_ALLOC_MAP_READ});
}

static void log_pfmu_idx(const char *name, u8 pfmu_idx) { LOG(LOG_FW, LOG_TRACE, "%s: PFMU ID = %d", name, pfmu_idx); }

Status CmdETxBfPfmuProfileTagRead(VSMP_ADAPTER *pAd, u8 pfmu_idx, u8 is_bfer)
{
    log_pfmu_idx(__func__, pfmu_idx);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_PFMU_TAG_READ, pfmu_idx, is_bfer});
}

struct BfTags {
    u8 action, pfmu_idx, reserved2[2];
    u8 tag1[16], tag2[12];
    u8 reserved32[36];
};
WIRE_SIZE(BfTags, 68);

Status CmdETxBfPfmuProfileTagWrite(VSMP_ADAPTER *pAd, const u8 tag1[16], const u8 tag2[12], u8 pfmu_idx)
{
    log_pfmu_idx(__func__, pfmu_idx);
    BfTags cmd{.action = BF_ACTION_PFMU_TAG_WRITE, .pfmu_idx = pfmu_idx};
    os_move_mem(cmd.tag1, tag1, sizeof cmd.tag1);
    os_move_mem(cmd.tag2, tag2, sizeof cmd.tag2);
    return send_cmd(pAd, __func__, kBfAction, cmd);
}

struct BfDataQuery {
    u8 action, pfmu_idx, is_bfer, reserved3[3];
    le16 subcarrier;
};
WIRE_SIZE(BfDataQuery, 8);

Status CmdETxBfPfmuProfileDataRead(VSMP_ADAPTER *pAd, u8 pfmu_idx, u8 is_bfer, u16 subcarrier)
{
    log_pfmu_idx(__func__, pfmu_idx);
    return send_cmd(
        pAd, __func__, kBfAction,
        BfDataQuery{
            .action = BF_ACTION_PFMU_DATA_READ, .pfmu_idx = pfmu_idx, .is_bfer = is_bfer, .subcarrier = subcarrier});
}

struct BfData {
    u8 action, pfmu_idx;
    le16 subcarrier;
    u8 data[20];
};
WIRE_SIZE(BfData, 24);

Status CmdETxBfPfmuProfileDataWrite(VSMP_ADAPTER *pAd, u8 pfmu_idx, u16 subcarrier, const u8 data[20])
{
    constexpr const char *texts[] = {"Buf[0~3]= %x:%x:%x:%x", "Buf[4~7]= %x:%x:%x:%x", "Buf[8~11]= %x:%x:%x:%x",
                                     "Buf[12~15]= %x:%x:%x:%x"};
    log_pfmu_idx(__func__, pfmu_idx);
    for (u32 i = 0; i < std::size(texts); i++)
        LOG(LOG_FW, LOG_TRACE, texts[i], data[4 * i], data[4 * i + 1], data[4 * i + 2], data[4 * i + 3]);
    BfData cmd{.action = BF_ACTION_PFMU_DATA_WRITE, .pfmu_idx = pfmu_idx, .subcarrier = subcarrier};
    os_move_mem(cmd.data, data, sizeof cmd.data);
    return send_cmd(pAd, __func__, kBfAction, cmd);
}

struct BfDataOf20M {
    u8 action, pfmu_idx, reserved2[2];
    u8 data[512];
};
WIRE_SIZE(BfDataOf20M, 516);

Status CmdETxBfPfmuProfileDataWrite20MAll(VSMP_ADAPTER *pAd, u8 pfmu_idx, const u8 data[512])
{
    log_pfmu_idx(__func__, pfmu_idx);
    BfDataOf20M cmd{.action = BF_ACTION_PFMU_DATA_WRITE_20M_ALL, .pfmu_idx = pfmu_idx};
    os_move_mem(cmd.data, data, sizeof cmd.data);
    return send_cmd(pAd, __func__, kBfAction, cmd);
}

Status CmdETxBfPfmuProfilePnRead(VSMP_ADAPTER *pAd, u8 pfmu_idx)
{
    log_pfmu_idx(__func__, pfmu_idx);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_PFMU_PN_READ, pfmu_idx});
}

struct BfPn {
    u8 action, pfmu_idx, bw, reserved3;
    u8 pn[32];
};
WIRE_SIZE(BfPn, 36);

Status CmdETxBfPfmuProfilePnWrite(VSMP_ADAPTER *pAd, u8 pfmu_idx, u8 bw, const u8 *pn)
{
    log_pfmu_idx(__func__, pfmu_idx);
    if (bw > BW_160)
        return STATUS_FAIL;
    BfPn cmd{.action = BF_ACTION_PFMU_PN_WRITE, .pfmu_idx = pfmu_idx, .bw = bw};
    os_move_mem(cmd.pn, pn, bw == BW_160 ? 8 : 20);
    return send_cmd(pAd, __func__, kBfAction, cmd);
}

// --- calibration of implicit beamforming ------------------------------------------------------------------------

Status CmdITxBfPhaseCal(VSMP_ADAPTER *pAd, u8 group, u8 group_l_m_h, u8 sx2, u8 value1, u8 value2)
{
    LOG(LOG_FW, LOG_TRACE, "%s::: Enable iBF phase calibration : ucGroup = %d, ucGroup_L_M_H = %d, fgSX2 = %d",
        __func__, group, group_l_m_h, sx2);
    return send_cmd(pAd, __func__, kBfAction,
                    std::array<u8, 8>{BF_ACTION_PHASE_CAL, group_l_m_h, group, sx2, value1, value2});
}

struct BfPhases {
    u8 action, reserved1, bw, value, band, read_from_e2p, value2, reserved7;
    u8 phase[32];
};
WIRE_SIZE(BfPhases, 40);

Status CmdITxBfPhaseComp(VSMP_ADAPTER *pAd, u8 bw, u8 value, u8 band, u8 group, u8 read_from_e2p, u8 value2)
{
    const IBF_PHASES &phases = pAd->IBfPhases;
    LOG(LOG_FW, LOG_TRACE, "%s::: Enable iBF phase compensation : fgRdFromE2p = %d, ucBW = %d, ucDbdcBandIdx = %d",
        __func__, read_from_e2p, bw, band);
    if (group > std::size(phases.Groups)) {
        LOG(LOG_FW, LOG_ERROR, "%s: no channel group %d", __func__, group);
        return STATUS_FAIL;
    }
    BfPhases cmd{.action = BF_ACTION_PHASE_COMP,
                 .bw = bw,
                 .value = value,
                 .band = band,
                 .read_from_e2p = read_from_e2p,
                 .value2 = value2};
    if (group == 0)
        os_move_mem(cmd.phase, phases.Group0, sizeof phases.Group0);
    else
        os_move_mem(cmd.phase, phases.Groups[group - 1], sizeof phases.Groups[0]);
    return send_cmd(pAd, __func__, kBfAction, cmd);
}

Status CmdTxBfLnaGain(VSMP_ADAPTER *pAd, u8 gain)
{
    LOG(LOG_FW, LOG_TRACE, "%s::: LNA gain setting for iBF phase calibration : %d", __func__, gain);
    return send_cmd(pAd, __func__, kBfAction, BfAction{BF_ACTION_LNA_GAIN, gain});
}
