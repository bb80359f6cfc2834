#include "ql_wifi/mcu/cmd_mac.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

// --- EDCA and timing --------------------------------------------------------------------------------------------

Status QlCmdEdcaParameterSet(VSMP_ADAPTER *pAd, CMD_EDCA edca)
{
    if (edca.count > EDCA_ENTRY_MAX) {
        LOG(LOG_FW, LOG_ERROR, "%s: %d queues are too many", __func__, edca.count);
        return STATUS_FAIL;
    }
    const u32 length = offsetof(CMD_EDCA, entry) + edca.count * sizeof(EdcaEntry);
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_EDCA_SET),
                    std::span(reinterpret_cast<const u8 *>(&edca), length));
}

struct SlotTime {
    u8 slot, sifs, rifs, reserved3;
    le16 eifs;
    u8 band, reserved7[5];
};
WIRE_SIZE(SlotTime, 12);

Status QlCmdSlotTimeSet(VSMP_ADAPTER *pAd, u8 slot, u8 sifs, u8 rifs, u16 eifs, u8 band)
{
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_SLOT_TIME_SET),
                    SlotTime{.slot = slot, .sifs = sifs, .rifs = rifs, .eifs = eifs, .band = band});
}

// --- protection -------------------------------------------------------------------------------------------------

static constexpr FwOp kProtect{.ext = EXT_CMD_ID_PROTECT_CTRL,
                               .flags = FW_SET,
                               .expect = sizeof(ExtCmdResult),
                               .rsp = EventExtCmdResult,
                               .category = LOG_BF};

Status QlCmdUpdateProtect(VSMP_ADAPTER *pAd, const CMD_RTS_THRESHOLD *record)
{
    return send_cmd(pAd, __func__, kProtect, *record);
}
Status QlCmdUpdateProtect(VSMP_ADAPTER *pAd, const CMD_PROTECT_MODES *record)
{
    return send_cmd(pAd, __func__, kProtect, *record);
}

Status QlCmdSetRdg(VSMP_ADAPTER *pAd, std::span<const u8, 12> record)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_RDG_CTRL, .flags = FW_SEND_ONLY, .quiet = true, .category = LOG_BF};
    return send_cmd(pAd, __func__, op, std::span<const u8>(record));
}

// --- bands, transmission and sniffer mode -----------------------------------------------------------------------

struct BandEntry {
    u8 type, index, band, reserved3;
};
struct BandCtrl {
    u8 enable, count, reserved2[2];
    BandEntry entry[BAND_CTRL_ENTRY_NUM];
};
WIRE_SIZE(BandCtrl, 260);

static u8 band_ctrl_entry_count(const DBDC_BAND_CTRL *ctrl)
{
    return u8(std::min(ctrl->TotalNum, BAND_CTRL_ENTRY_NUM));
}

static BandCtrl make_band_ctrl_cmd(const DBDC_BAND_CTRL *ctrl, bool with_bands)
{
    BandCtrl cmd{.enable = ctrl->DbdcEnable, .count = band_ctrl_entry_count(ctrl)};
    for (u32 i = 0; i < cmd.count; i++) {
        const BAND_CTRL_ENTRY &entry = ctrl->Entry[i];
        cmd.entry[i] = {entry.Type, entry.Index, with_bands ? entry.BandIdx : u8(0)};
    }
    return cmd;
}

// Assigns units of the chip, such as BSSs and queue sets, to the bands. The list is empty if the card serves only one
// band.
Status QlCmdSetDbdcCtrl(VSMP_ADAPTER *pAd, const DBDC_BAND_CTRL *ctrl)
{
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_DBDC_CTRL), make_band_ctrl_cmd(ctrl, true));
}

// Copies the answer to the caller's list, but at most as many entries as the caller has requested.
static bool QlCmdGetDbdcCtrlRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (reply.size() < offsetof(BandCtrl, entry))
        return false;
    auto *ctrl = static_cast<DBDC_BAND_CTRL *>(msg->attr.rsp_buf);
    const u32 room = u32((reply.size() - offsetof(BandCtrl, entry)) / sizeof(BandEntry));
    const auto *answer = reinterpret_cast<const BandCtrl *>(reply.data());
    log_args<log_line>(LOG_ANY, LOG_OFF, "Enable=%d,TotalNum=%d", answer->enable, answer->count);
    ctrl->DbdcEnable = answer->enable;
    ctrl->TotalNum = std::min<u32>({answer->count, room, band_ctrl_entry_count(ctrl)});
    for (u32 i = 0; i < ctrl->TotalNum; i++)
        ctrl->Entry[i] = {answer->entry[i].type, answer->entry[i].index, answer->entry[i].band};
    return true;
}

Status QlCmdGetDbdcCtrl(VSMP_ADAPTER *pAd, DBDC_BAND_CTRL *ctrl)
{
    const u16 expect = u16((band_ctrl_entry_count(ctrl) + 1) * sizeof(BandEntry));
    return send_cmd(pAd, __func__, fw_read_op(EXT_CMD_ID_DBDC_CTRL, expect, QlCmdGetDbdcCtrlRsp),
                    make_band_ctrl_cmd(ctrl, false), ctrl);
}

Status QlCmdSetMacTxRx(VSMP_ADAPTER *pAd, u8 band, u8 enable)
{
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_MAC_ENABLE_CTRL), std::array<u8, 4>{enable, band});
}

Status QlCmdSetDfsTxStart(VSMP_ADAPTER *pAd, u8 band)
{
    constexpr u8 dfs_tx_start = 2;
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_MAC_ENABLE_CTRL), std::array<u8, 4>{dfs_tx_start, band});
}

Status QlCmdSetSnifferMode(VSMP_ADAPTER *pAd, std::span<const u8, 8> record)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_SNIFFER_MODE, .flags = FW_SET, .rsp = EventExtCmdResult, .result = nullptr};
    const Status ret = send_cmd(pAd, __func__, op, std::span<const u8>(record));
    LOG(LOG_BF, LOG_OFF, "%s:(ret = %d) sniffer_mode:%d", __func__, ret, record[0]);
    return ret;
}

// --- header translation of received frames ----------------------------------------------------------------------

static bool log_header_translation_result(const char *name, std::span<const u8> reply)
{
    const auto *result = wire_record_at<ExtCmdResult>(reply);
    if (!result)
        return false;
    LOG(LOG_FW, LOG_TRACE, "%s: EventExtCmdResult.ucExTenCID = 0x%x", name, result->ext_cid);
    if (result->status)
        LOG(LOG_FW, LOG_ERROR, "%s::BUG::EventExtCmdResult.u4Status = 0x%x", name, u32(result->status));
    else
        LOG(LOG_FW, LOG_TRACE, "%s: EventExtCmdResult.u4Status = 0x%x", name, u32(result->status));
    return true;
}
static bool CmdRxHdrTransUpdateRsp(CMD_MSG *, std::span<const u8> reply)
{
    return log_header_translation_result(__func__, reply);
}
static bool CmdRxHdrTransBLUpdateRsp(CMD_MSG *, std::span<const u8> reply)
{
    return log_header_translation_result(__func__, reply);
}

static constexpr FwOp header_translation_op(RspHandler rsp)
{
    return {.ext = EXT_CMD_ID_RX_HDR_TRANS,
            .flags = FW_SET,
            .expect = sizeof(ExtCmdResult),
            .rsp = rsp,
            .result = FW_RESULT_RET};
}
// Types of commands for header translation. The first byte of a command is its type.
enum : u8 { TRANSLATION_SETTINGS = 0, TRANSLATION_BLACK_LIST = 1 };

Status CmdRxHdrTransUpdate(VSMP_ADAPTER *pAd, u8 enable, u8 bssid, u8 sta, u8 rm_vlan, u8 swap)
{
    const u8 keep_order = swap == 0;
    return send_cmd(pAd, __func__, header_translation_op(CmdRxHdrTransUpdateRsp),
                    std::array<u8, 8>{TRANSLATION_SETTINGS, enable, bssid, sta, rm_vlan, keep_order});
}

struct BlackListEntry {
    u8 type, value, reserved2[2];
    u8 index, enable;
    le16 ether_type;
};
WIRE_SIZE(BlackListEntry, 8);

Status CmdRxHdrTransBLUpdate(VSMP_ADAPTER *pAd, u32 index, u8 enable, u32 ether_type)
{
    return send_cmd(pAd, __func__, header_translation_op(CmdRxHdrTransBLUpdateRsp),
                    BlackListEntry{.type = TRANSLATION_BLACK_LIST,
                                   .value = 1,
                                   .index = u8(index),
                                   .enable = enable,
                                   .ether_type = u16(ether_type)});
}

// --- additional own addresses, and keys -------------------------------------------------------------------------

Status QlCmdMuarConfigSet(VSMP_ADAPTER *pAd, const CMD_MUAR *muar)
{
    LOG(LOG_ANY, LOG_INFO, "%s:ucMuarModeSel = %d, ucForceClear = %d, ucEntryCnt = %d, ucAccessMode = %d", __func__,
        muar->mode, muar->force_clear, muar->count, muar->access_mode);
    if (muar->count > std::size(muar->entry))
        return STATUS_FAIL;
    const u32 length = offsetof(CMD_MUAR, entry) + muar->count * sizeof(MuarEntry);
    return send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_MUAR_CONFIG),
                    std::span(reinterpret_cast<const u8 *>(muar), length));
}

struct SecKey {
    u8 add, reserved1, wlan_idx, reserved3;
    u8 peer_addr[ADDR_LEN], reserved10;
    u8 value11, value12, key_len, value14, reserved15[17];
    u8 key[32];
};
WIRE_SIZE(SecKey, 64);

Status QlCmdSecKeyReq(VSMP_ADAPTER *pAd, const SEC_KEY_CMD &key)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_SEC_KEY, .flags = CMD_FLAG_SET | CMD_FLAG_NEED_RSP};
    SecKey cmd{.add = key.Add,
               .wlan_idx = key.WlanIdx,
               .value11 = key.Value11,
               .value12 = key.Value12,
               .key_len = u8(std::min(key.Key.size(), sizeof(SecKey::key))),
               .value14 = key.Value14};
    os_move_mem(cmd.peer_addr, key.PeerAddr, ADDR_LEN);
    os_move_mem(cmd.key, key.Key.data(), cmd.key_len);
    return send_cmd(pAd, __func__, op, cmd);
}

// --- queries ----------------------------------------------------------------------------------------------------

enum : u16 { INFO_CH_BUSY = 1, INFO_TSF = 2, INFO_EDCA = 4, INFO_INTERRUPTS = 5 }; // MacInfo::kind

struct MacInfo {
    le16 kind;
    u8 reserved2[2];
    u8 index; // index of the band or BSS that the query is for; for INFO_EDCA, the number of queues
    u8 count, reserved6[2];
    le32 wanted[EDCA_ENTRY_MAX];
};
WIRE_SIZE(MacInfo, 104);

static constexpr FwOp mac_info_op(u16 expect, RspHandler rsp)
{
    return fw_read_op(EXT_CMD_ID_GET_MAC_INFO, expect, rsp);
}

Status QlCmdGetTsfTime(VSMP_ADAPTER *pAd, u8 hw_bssid, u32 tsf[2])
{
    return send_cmd(pAd, __func__, mac_info_op(12, copy_reply<4, 8>), MacInfo{.kind = INFO_TSF, .index = hw_bssid},
                    std::span(tsf, 2));
}

Status QlCmdGetChBusyCnt(VSMP_ADAPTER *pAd, u8 band, u32 *busy_time)
{
    return send_cmd(pAd, __func__, mac_info_op(8, copy_reply<4, 4>), MacInfo{.kind = INFO_CH_BUSY, .index = band},
                    busy_time);
}

struct EdcaAnswer {
    u8 reserved0[4], count, reserved5[3];
    EdcaEntry entry[EDCA_ENTRY_MAX];
};

// Copies the answer to the caller's entries, but keeps the caller's `valid`: this field selects the values that
// QlCmdEdcaParameterSet() changes.
static bool QlCmdGetEdcaRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (reply.size() < offsetof(EdcaAnswer, entry))
        return false;
    auto *edca = static_cast<CMD_EDCA *>(msg->attr.rsp_buf);
    const u32 room = u32((reply.size() - offsetof(EdcaAnswer, entry)) / sizeof(EdcaEntry));
    const auto *answer = reinterpret_cast<const EdcaAnswer *>(reply.data());
    edca->count = u8(std::min<u32>({answer->count, room, edca->count, EDCA_ENTRY_MAX}));
    for (u32 i = 0; i < edca->count; i++) {
        const u8 valid = edca->entry[i].valid;
        edca->entry[i] = answer->entry[i];
        edca->entry[i].valid = valid;
    }
    return true;
}

Status QlCmdGetEdca(VSMP_ADAPTER *pAd, CMD_EDCA *edca)
{
    MacInfo cmd{.kind = INFO_EDCA, .index = u8(std::min<u32>(edca->count, EDCA_ENTRY_MAX))};
    for (u32 i = 0; i < cmd.index; i++)
        cmd.wanted[i] = edca->entry[i].queue;
    const u16 expect = u16((cmd.index + 1) * sizeof(EdcaEntry));
    return send_cmd(pAd, __func__, mac_info_op(expect, QlCmdGetEdcaRsp), cmd, edca);
}

struct InterruptCounts {
    le16 kind;
    u8 reserved2[2];
    u8 count, reserved5[3];
};

static bool QlCmdGetWifiInterruptCntRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    const auto *counts = wire_record_at<InterruptCounts>(reply);
    if (!counts || counts->kind != INFO_INTERRUPTS) {
        LOG(LOG_FW, LOG_OFF, "%s:Get Wifi Interrupt Counter Error!", __func__);
        return false;
    }
    const u32 length = std::min<u32>(counts->count * sizeof(u32), msg->attr.rsp_buf_len);
    return copy_reply_part(msg, reply, sizeof(InterruptCounts), length);
}

Status QlCmdGetWifiInterruptCnt(VSMP_ADAPTER *pAd, u8 band, u8 count, u32 selector, u32 *counters)
{
    const u16 expect = u16((count + 2) * sizeof(u32));
    return send_cmd(pAd, __func__, mac_info_op(expect, QlCmdGetWifiInterruptCntRsp),
                    MacInfo{.kind = INFO_INTERRUPTS, .index = band, .count = count, .wanted = {selector}},
                    std::span(counters, count));
}

struct TxStatisticFields {
    u32 bit;
    u8 from, length;
};
static constexpr TxStatisticFields kTxStatistic[] = {
    {TX_STATISTIC_COUNTS, offsetof(TX_STATISTIC, total), 8},
    {TX_STATISTIC_COUNTS, offsetof(TX_STATISTIC, cur_bw_total), 8},
    {TX_STATISTIC_RESERVED, offsetof(TX_STATISTIC, reserved12), 8},
    {TX_STATISTIC_RATE, offsetof(TX_STATISTIC, last_rate), 8},
};

static bool QlCmdGetTxStatisticRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    const auto *answer = wire_record_at<TX_STATISTIC>(reply);
    if (!answer)
        return false;
    auto *statistic = static_cast<TX_STATISTIC *>(msg->attr.rsp_buf);
    statistic->fields = answer->fields;
    for (const TxStatisticFields &row : kTxStatistic)
        if (answer->fields & row.bit)
            os_move_mem(reinterpret_cast<u8 *>(statistic) + row.from, reply.data() + row.from, row.length);
    return true;
}

struct TxStatisticQuery {
    le32 fields;
    u8 wcid, reserved5[3];
};
WIRE_SIZE(TxStatisticQuery, 8);

Status QlCmdGetTxStatistic(VSMP_ADAPTER *pAd, u32 fields, u8 wcid, TX_STATISTIC *statistic)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_GET_TX_STATISTIC,
                      .flags = FW_READ,
                      .expect = sizeof(TX_STATISTIC),
                      .rsp = QlCmdGetTxStatisticRsp,
                      .quiet = true};
    LOG(LOG_FW, LOG_INFO, "%s:u4Field=0x%8x, ucWcid=%d", __func__, fields, wcid);
    return send_cmd(pAd, __func__, op, TxStatisticQuery{.fields = fields, .wcid = wcid}, statistic);
}
