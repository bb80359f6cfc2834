#include "ql_wifi/mcu/cmd_sta_rec.h"

#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

namespace {

// --- elements of a station record ---------------------------------------------------------------------------------
struct StaRecBasic {
    static constexpr u16 TAG = 0;
    TLV_HEADER header;
    le32 connection_type;
    u8 connection_state, is_qbss;
    le16 aid;
    u8 peer_addr[ADDR_LEN];
    le16 extra_info;
};
WIRE_SIZE(StaRecBasic, 20);

struct StaRecAmsdu {
    static constexpr u16 TAG = 5;
    TLV_HEADER header;
    u8 limit, enable, reserved6[2];
};
WIRE_SIZE(StaRecAmsdu, 8);

struct StaRecBa {
    static constexpr u16 TAG = 6;
    TLV_HEADER header;
    u8 tid, direction, amsdu_cap, enable;
    le16 start_seq, win_size;
};
WIRE_SIZE(StaRecBa, 12);

struct StaRecModeFlags {
    static constexpr u16 TAG = 8;
    TLV_HEADER header;
    le32 flags;
};
WIRE_SIZE(StaRecModeFlags, 8);

struct StaRecHtInfo {
    static constexpr u16 TAG = 9;
    TLV_HEADER header;
    le16 cap;
    u8 reserved6[2];
};
WIRE_SIZE(StaRecHtInfo, 8);

struct StaRecVhtInfo {
    static constexpr u16 TAG = 10;
    TLV_HEADER header;
    le32 cap;
    le16 rx_mcs_map, tx_mcs_map;
};
WIRE_SIZE(StaRecVhtInfo, 12);

struct StaRecApPs {
    static constexpr u16 TAG = 11;
    TLV_HEADER header;
    u8 delivery_acs, trigger_acs, sp_len, reserved7;
    le16 listen_interval;
    u8 reserved10[2];
};
WIRE_SIZE(StaRecApPs, 12);

using StaRecList = TlvList<sizeof(StaRecBasic) + sizeof(StaRecRa) + sizeof(StaRecRaCommCfg) + sizeof(StaRecRaUpdate) +
                           sizeof(CMD_STAREC_BF_T) + sizeof(StaRecAmsdu) + sizeof(StaRecModeFlags) +
                           sizeof(StaRecHtInfo) + sizeof(StaRecVhtInfo) + sizeof(StaRecApPs)>;

// --- functions that add the elements ------------------------------------------------------------------------------
void StaRecUpdateBasic(VSMP_ADAPTER *, const STA_REC_CFG &cfg, StaRecList &list)
{
    constexpr u16 KNOWN = 1, NEW = 2;
    StaRecBasic basic{.connection_type = cfg.ConnectionType,
                      .connection_state = cfg.ConnectionState,
                      .peer_addr = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
                      .extra_info = u16(cfg.IsNewSta ? KNOWN | NEW : KNOWN)};
    if (const MAC_TABLE_ENTRY *entry = cfg.pEntry) {
        basic.is_qbss = (entry->CapFlags & STA_CAP_WMM) != 0;
        basic.aid = entry->Aid;
        os_move_mem(basic.peer_addr, entry->Addr, ADDR_LEN);
    }
    list.add(basic);
}

void auto_rate(VSMP_ADAPTER *, const STA_REC_CFG &cfg, StaRecList &list)
{
    StaRecRa element{};
    StaRecAutoRateParamSet(&cfg.pEntry->RaEntry, &element);
    list.add(element);
}

void add_rate_settings_element(VSMP_ADAPTER *pAd, const STA_REC_CFG &cfg, StaRecList &list)
{
    RA_COMMON_INFO info;
    StaRecRaCommCfg element{};
    raWrapperConfigSet(pAd, cfg.pWdev, &info);
    StaRecAutoRateCommCfgSet(&info, &element);
    list.add(element);
}

void add_rate_update_element(VSMP_ADAPTER *, const STA_REC_CFG &cfg, StaRecList &list)
{
    if (!cfg.pRaParam)
        return;
    StaRecRaUpdate element{};
    StaRecAutoRateUpdate(&cfg.pEntry->RaEntry, cfg.pRaParam, &element);
    list.add(element);
}

void add_beamforming_element(VSMP_ADAPTER *, const STA_REC_CFG &cfg, StaRecList &list)
{
    CMD_STAREC_BF_T element{};
    StaRecBfUpdate(cfg.pEntry, &element);
    list.add(element);
}

void add_amsdu_element(VSMP_ADAPTER *pAd, const STA_REC_CFG &cfg, StaRecList &list)
{
    constexpr u8 FEW_FRAMES = 3;
    const MAC_TABLE_ENTRY &entry = *cfg.pEntry;
    if (!tx_check_for_agg_adjust(pAd, &entry)) {
        list.add(StaRecAmsdu{.enable = entry.AmsduEnable});
        return;
    }
    list.add(StaRecAmsdu{.limit = is_root_ap(&entry) ? FEW_FRAMES : u8(0)});
}

void add_mode_flags_element(VSMP_ADAPTER *, const STA_REC_CFG &cfg, StaRecList &list)
{
    constexpr u32 ALWAYS = 0x1, OF_CLIENT = 0x8, LINK_MODES[] = {0x10, 0x20, 0x40, 0x80};
    const MAC_TABLE_ENTRY *entry = cfg.pEntry;
    u32 flags = ALWAYS;
    if (entry && entry->wdev && (entry->wdev->wdev_type & (WDEV_TYPE_STA | WDEV_TYPE_APCLI | WDEV_TYPE_REPEATER))) {
        flags |= OF_CLIENT;
        for (u32 i = 0; i < std::size(LINK_MODES); i++)
            flags |= entry->LinkModeFlags[i] == 1 ? LINK_MODES[i] : 0;
    }
    list.add(StaRecModeFlags{.flags = flags});
}

void add_ht_info_element(VSMP_ADAPTER *, const STA_REC_CFG &cfg, StaRecList &list)
{
    list.add(StaRecHtInfo{.cap = cfg.pEntry->HtCapInfo});
}

void add_vht_info_element(VSMP_ADAPTER *, const STA_REC_CFG &cfg, StaRecList &list)
{
    const MAC_TABLE_ENTRY &entry = *cfg.pEntry;
    list.add(StaRecVhtInfo{.cap = entry.VhtCapInfo, .rx_mcs_map = entry.VhtRxMcsMap, .tx_mcs_map = entry.VhtTxMcsMap});
}

void StaRecUpdateApPs(VSMP_ADAPTER *, const STA_REC_CFG &cfg, StaRecList &list)
{
    const MAC_TABLE_ENTRY &entry = *cfg.pEntry;
    StaRecApPs element{.sp_len = entry.MaxSPLength};
    for (u32 ac = 0; ac < std::size(entry.ApsdDelivery); ac++) {
        element.delivery_acs |= entry.ApsdDelivery[ac] ? 1 << ac : 0;
        element.trigger_acs |= entry.ApsdTrigger[ac] ? 1 << ac : 0;
    }
    list.add(element);
}

// --- the station record -------------------------------------------------------------------------------------------
// Needs::Entry: the element is left out if the station has no entry in the driver's station table.
enum class Needs : u8 { Nothing, Entry };
constexpr struct {
    Needs needs;
    void (*append)(VSMP_ADAPTER *, const STA_REC_CFG &, StaRecList &);
} kElements[] = {
    // The index of a row is the tag of its element. A record contains the element with tag n only if bit n of
    // EnableFeature is set.
    {Needs::Nothing, StaRecUpdateBasic},
    {Needs::Entry, auto_rate},
    {Needs::Nothing, add_rate_settings_element},
    {Needs::Entry, add_rate_update_element},
    {Needs::Entry, add_beamforming_element},
    {Needs::Entry, add_amsdu_element},
    {Needs::Nothing, nullptr},
    {Needs::Nothing, nullptr},
    {Needs::Nothing, add_mode_flags_element},
    {Needs::Entry, add_ht_info_element},
    {Needs::Entry, add_vht_info_element},
    {Needs::Entry, StaRecUpdateApPs},
};

void append_sta_rec_elements(VSMP_ADAPTER *pAd, const STA_REC_CFG &cfg, StaRecList &list)
{
    for (u32 tag = 0; tag < std::size(kElements); tag++) {
        const auto &row = kElements[tag];
        if (!(cfg.EnableFeature & 1u << tag))
            continue;
        if (!row.append)
            LOG(LOG_FW, LOG_INFO, "%s: StaRecTag = %d no corresponding function handler.", "CmdExtStaRecUpdate", tag);
        else if (cfg.pEntry || row.needs == Needs::Nothing)
            row.append(pAd, cfg, list);
    }
    LOG(LOG_FW, LOG_INFO, "%s: u2TLVNumber(%d)", "CmdExtStaRecUpdate", list.count);
}

// Frees the WCID of a station after the firmware has disconnected the station. Does nothing if the driver has not yet
// deleted the station's entry.
void free_deleted_station_entry(VSMP_ADAPTER *pAd, u8 wlan_idx)
{
    if (wlan_idx >= MAX_LEN_OF_MAC_TABLE)
        return;
    BhOff off;
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wlan_idx];
    if (entry.EntryType == ENTRY_TYPE_FREE && entry.InUse == 1)
        entry.InUse = 0;
}

bool CmdExtStaRecUpdateRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    const auto *answer = wire_record_at<RecordReply>(reply);
    if (!answer)
        return false;
    LOG(LOG_FW, LOG_INFO, "%s::EventExtCmdResult.ucExTenCID = 0x%x", __func__, answer->result.ext_cid);
    msg->result = answer->result.status;
    if (msg->result) {
        LOG(LOG_FW, LOG_ERROR, "%s::ERROR::EventExtCmdResult.u4Status = 0x%x", __func__, msg->result);
        return true;
    }
    const RecordHeader &record = answer->record;
    LOG(LOG_FW, LOG_INFO, "%s::EventExtCmdResult.u4Status = 0x%x", __func__, msg->result);
    LOG(LOG_FW, LOG_INFO, "%s::ucBssInfoIdx(%d), ucWlanIdx(%d), u2TotalElementNum(%d)", __func__, record.index,
        record.wlan_idx, u16(record.count));

    const auto *first = wire_record_at<StaRecBasic>(reply, sizeof(RecordReply));
    if (record.count > 0 && first && first->header.tag == StaRecBasic::TAG &&
        first->connection_state == STA_REC_STATE_DISCONNECT)
        free_deleted_station_entry(msg->pAd, record.wlan_idx);
    return true;
}

constexpr FwOp kStaRec{.ext = EXT_CMD_ID_STAREC_UPDATE,
                       .flags = 0x27,
                       .expect = sizeof(RecordReply),
                       .rsp = CmdExtStaRecUpdateRsp,
                       .result = nullptr};

struct RecordStatus {
    Status status;
    bool built, unanswered;
};

RecordStatus send_sta_rec_command(VSMP_ADAPTER *pAd, const STA_REC_CFG &cfg)
{
    StaRecList list;
    append_sta_rec_elements(pAd, cfg, list);
    CMD_MSG *msg =
        alloc_record_cmd(pAd, kStaRec, {.index = cfg.BssIndex, .wlan_idx = cfg.WlanIdx, .muar_idx = cfg.MuarIdx}, list);
    if (!msg)
        return {.status = send_built_cmd(pAd, "CmdExtStaRecUpdate", kStaRec, msg)};
    u8 unanswered = 0;
    msg->attr.unanswered = &unanswered;
    const Status status = send_built_cmd(pAd, "CmdExtStaRecUpdate", kStaRec, msg);
    return {.status = status, .built = true, .unanswered = unanswered != 0};
}

} // namespace

Status CmdExtStaRecUpdate(VSMP_ADAPTER *pAd, STA_REC_CFG cfg)
{
    const STA_REC_CFG disconnected{.BssIndex = cfg.BssIndex,
                                   .WlanIdx = cfg.WlanIdx,
                                   .ConnectionState = STA_REC_STATE_DISCONNECT,
                                   .MuarIdx = cfg.MuarIdx,
                                   .ConnectionType = cfg.ConnectionType,
                                   .EnableFeature = STA_REC_BASIC,
                                   .pEntry = cfg.pEntry};
    // If the firmware refuses a record that connects or disconnects the station, the driver sends the record
    // `disconnected`, and then the refused record again. In all, it sends `disconnected` at most three times.
    //
    // A record that only opens the port or changes other settings is not sent again, because `disconnected` would
    // delete settings in the firmware. Without an answer, nothing is sent again, because the station may be connected.
    const bool opens_port = cfg.ConnectionState == STA_REC_STATE_PORT_SECURE && !cfg.IsNewSta;
    const bool connects = cfg.EnableFeature & STA_REC_BASIC && !opens_port;
    u32 retries = connects ? 3 : 0;
    const auto may_retry = [&retries](const RecordStatus &sent) {
        return sent.status != STATUS_OK && !sent.unanswered && retries;
    };

    RecordStatus sent = send_sta_rec_command(pAd, cfg);
    while (sent.built && may_retry(sent)) {
        do {
            LOG(LOG_FW, LOG_WARN, "%s:(FW Ret = 0x%x retry=%d)", __func__, sent.status, retries);
            retries--;
            sent = send_sta_rec_command(pAd, disconnected);
        } while (may_retry(sent));
        if (sent.status != STATUS_OK)
            break;
        sent = send_sta_rec_command(pAd, cfg);
    }
    LOG(LOG_FW, LOG_INFO, FW_RESULT_RET, __func__, sent.status);
    return sent.status;
}

bool tx_check_for_agg_adjust(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return pAd->TxAggAdjsut && entry && entry->HtMcsSet[3] == 0 && entry->SupportVHTMCS4SS == 0;
}

Status CmdExtStaRecBaUpdate(VSMP_ADAPTER *pAd, STA_REC_BA_CFG cfg)
{
    const bool originator = cfg.BaDirection == BA_SESSION_ORIGINATOR;
    if (!originator && cfg.BaDirection != BA_SESSION_RECIPIENT) {
        LOG(LOG_FW, LOG_ERROR, "%s:Invalid BaDirection (baDirection = %d)", __func__, cfg.BaDirection);
        return STATUS_OK;
    }
    TlvList<sizeof(StaRecBa)> list;
    list.add(StaRecBa{.tid = cfg.Tid,
                      .direction = cfg.BaDirection,
                      .amsdu_cap = originator ? cfg.AmsduCap : u8(0),
                      .enable = cfg.BaEnable,
                      .start_seq = cfg.BaStartSeq,
                      .win_size = cfg.BaWinSize});
    LOG(LOG_FW, LOG_INFO, "%s: ucBssIndex=%d, ucWlanIdx=%d, ucMuarIdx=%d, u2TotalElementNum=%d", __func__, cfg.BssIdx,
        cfg.WlanIdx, cfg.MuarIdx, list.count);
    LOG(LOG_FW, LOG_INFO,
        "%s: u2Tag=%d, u2Length=%d, ucTid=%d, u2BaDirectin=%d, BaEnable=%d, u2BaStartSeq=%d, u2BaWinSize=%d, "
        "ucAmsduCap=%d",
        __func__, StaRecBa::TAG, sizeof(StaRecBa), cfg.Tid, cfg.BaDirection, cfg.BaEnable, cfg.BaStartSeq,
        cfg.BaWinSize, originator ? cfg.AmsduCap : u8(0));
    return send_built_cmd(
        pAd, __func__, kStaRec,
        alloc_record_cmd(pAd, kStaRec, {.index = cfg.BssIdx, .wlan_idx = cfg.WlanIdx, .muar_idx = cfg.MuarIdx}, list));
}
