#include "ql_wifi/txbf/airtime/vow.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/cmd_airtime.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <span>

namespace {

constexpr char NO_SUCH_COMMAND[] = "%s:(No such command = 0x%x)\n";
constexpr u32 ALL_ACS = 0x0F;

bool is_airtime_limit_or_fairness_on(const VSMP_ADAPTER *pAd)
{
    return pAd->vow_cfg.en_bw_ctrl || pAd->vow_cfg.en_airtime_fairness;
}

// Offset of the member "value" in VOW_RX_AT_CTRL_T and VOW_MODULE_CTRL_T. The offsets for write_record_value() count
// from the start of the record.
constexpr u32 VALUE_OFFSET = 24;
template <Wire T, class Record>
void write_record_value(Record &record, u32 offset, T value)
{
    os_move_mem(record.value + offset - VALUE_OFFSET, &value, sizeof value);
}

} // namespace

// --- stations -------------------------------------------------------------------------------------------------------
static u32 pack_station_settings(const VOW_STA_CFG &sta)
{
    u32 word = (sta.group & 0xFu) | (sta.ac_change_rule & 3u) << 4;
    for (u32 ac = 0; ac < WMM_QUE_NUM; ac++)
        word |= (sta.dwrr_quantum[ac] & 3u) << (6 + 2 * ac);
    return word;
}

// Returns the value that vow_set_sta() sends to the firmware for one setting. For an unknown subcmd, logs an error and
// returns 0, and vow_set_sta() sends this 0.
static u32 encode_station_setting(const VOW_FEATURE_CFG &cfg, const VOW_STA_CFG &sta, u32 subcmd)
{
    if (subcmd >= ENUM_VOW_DRR_AC0_QUA_ID_CFG_ITEM && subcmd < ENUM_VOW_DRR_AC0_QUA_ID_CFG_ITEM + WMM_QUE_NUM)
        return sta.dwrr_quantum[subcmd - ENUM_VOW_DRR_AC0_QUA_ID_CFG_ITEM] & 7u;
    if (subcmd >= ENUM_VOW_DRR_QUANTUM_CFG_ITEM && subcmd < ENUM_VOW_DRR_QUANTUM_CFG_ITEM + VOW_QUANTUM_NUM)
        return cfg.vow_sta_dwrr_quantum[subcmd - ENUM_VOW_DRR_QUANTUM_CFG_ITEM];
    switch (subcmd) {
    case ENUM_VOW_DRR_STA_ALL_CFG_ITEM:
        return pack_station_settings(sta);
    case ENUM_VOW_DRR_STA_BSS_GROUP_CFG_ITEM:
        return sta.group & 0xFu;
    case ENUM_VOW_DRR_PRIORITY_CFG_ITEM:
        return sta.ac_change_rule & 3u;
    case ENUM_VOW_DRR_STA_PAUSE_CFG_ITEM:
        return sta.paused != 0;
    case ENUM_VOW_DRR_STA_MAX_WAIT_TIME_CFG_ITEM:
        return cfg.sta_max_wait_time;
    case ENUM_VOW_DRR_GROUP_MAX_WAIT_TIME_CFG_ITEM:
        return cfg.group_max_wait_time;
    default:
        LOG(LOG_BF, LOG_ERROR, NO_SUCH_COMMAND, "vow_set_sta", subcmd);
        return 0;
    }
}

Status vow_set_sta(VSMP_ADAPTER *pAd, u8 wcid, u32 subcmd)
{
    VOW_DRR_CTRL_T record{.field = subcmd, .wcid = wcid};
    const VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    const VOW_STA_CFG nobody{}, &sta = wcid < MAX_LEN_OF_MAC_TABLE ? pAd->vow_sta_cfg[wcid] : nobody;
    if (subcmd == ENUM_VOW_DRR_QUANTUM_ALL_CFG_ITEM) {
        os_move_mem(record.value, cfg.vow_sta_dwrr_quantum, sizeof record.value);
    } else {
        const le32 value = encode_station_setting(cfg, sta, subcmd);
        os_move_mem(record.value, &value, sizeof value);
    }
    return QlCmdSetVoWDRRCtrl(pAd, &record);
}

Status vow_set_sta_DWRR_max_time(VSMP_ADAPTER *pAd)
{
    return vow_set_sta(pAd, 0, ENUM_VOW_DRR_STA_MAX_WAIT_TIME_CFG_ITEM);
}
Status vow_set_group_DWRR_max_time(VSMP_ADAPTER *pAd)
{
    return vow_set_sta(pAd, 0, ENUM_VOW_DRR_GROUP_MAX_WAIT_TIME_CFG_ITEM);
}

// --- groups ---------------------------------------------------------------------------------------------------------
static u32 pack_limit_word(u8 airtime_bucket, u16 airtime_token, u16 rate_bucket)
{
    return airtime_bucket | (airtime_token & 0x7FFu) << 8 | (rate_bucket & 0xFFFu) << 20;
}

static VOW_GROUP_CTRL_T::Limits pack_group_limits(const VOW_GROUP_CFG &group)
{
    return {{group.min_rate_token | u32(group.max_rate_token) << 16,
             pack_limit_word(group.min_airtime_bucket_size, group.min_airtime_token, group.min_rate_bucket_size),
             pack_limit_word(group.max_airtime_bucket_size, group.max_airtime_token, group.max_rate_bucket_size),
             group.max_wait_time | (group.max_backlog_size & 0xFFFu) << 16}};
}

Status vow_set_group(VSMP_ADAPTER *pAd, u8 group, u32 subcmd)
{
    if (group >= VOW_GROUP_NUM)
        return STATUS_FAIL;
    const VOW_GROUP_CFG &cfg = pAd->vow_bss_cfg[group];
    VOW_GROUP_CTRL_T record{.field = subcmd, .group = group};
    const u32 values[] = {cfg.min_rate_token,
                          cfg.max_rate_token,
                          cfg.min_airtime_bucket_size,
                          cfg.min_airtime_token & 0x7FFu,
                          cfg.min_rate_bucket_size & 0xFFFu,
                          cfg.max_airtime_bucket_size,
                          cfg.max_airtime_token & 0x7FFu,
                          cfg.max_rate_bucket_size & 0xFFFu,
                          cfg.max_wait_time,
                          cfg.max_backlog_size & 0xFFFu};
    static_assert(std::size(values) == ENUM_VOW_GROUP_MAX_BACKLOG_SIZE_CFG_ITEM);

    if (subcmd == ENUM_VOW_GROUP_ALL_CFG_ITEM)
        record.limits[group] = pack_group_limits(cfg);
    else if (subcmd <= std::size(values))
        record.value = values[subcmd - 1];
    else if (subcmd == ENUM_VOW_GROUP_ALL_GROUPS_CFG_ITEM)
        std::transform(pAd->vow_bss_cfg, std::end(pAd->vow_bss_cfg), record.limits, pack_group_limits);
    else if (subcmd >= ENUM_VOW_GROUP_DWRR_QUANTUM_CFG_ITEM &&
             subcmd < ENUM_VOW_GROUP_DWRR_QUANTUM_CFG_ITEM + VOW_GROUP_NUM)
        record.quantum[group] = cfg.dwrr_quantum;
    else if (subcmd == ENUM_VOW_GROUP_DWRR_QUANTUM_ALL_CFG_ITEM)
        for (u32 i = 0; i < VOW_GROUP_NUM; i++)
            record.quantum[i] = pAd->vow_bss_cfg[i].dwrr_quantum;
    else
        LOG(LOG_BF, LOG_ERROR, NO_SUCH_COMMAND, __func__, subcmd);
    return QlCmdSetVoWGroupCtrl(pAd, &record);
}

// --- features -------------------------------------------------------------------------------------------------------
template <auto Switch>
static u16 mask_of_enabled_groups(const VSMP_ADAPTER *pAd)
{
    u32 bits = 0;
    for (u32 group = 0; group < VOW_GROUP_NUM; group++)
        bits |= u32(pAd->vow_bss_cfg[group].*Switch != 0) << group;
    return u16(bits);
}

Status vow_set_feature_all(VSMP_ADAPTER *pAd)
{
    const VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    const auto bit = [](u8 on, u32 place) { return u32(on != 0) << place; };
    const u32 switches = (cfg.refill_period & 7u) | bit(cfg.dbdc1_search_rule, 4) | bit(cfg.dbdc0_search_rule, 5) |
                         bit(cfg.vow_watf_en, 9) | bit(cfg.en_txop_no_change_bss, 12) |
                         bit(cfg.en_airtime_fairness, 13) | bit(cfg.en_bw_refill, 14) | bit(cfg.en_bw_ctrl, 15);
    const VOW_FEATURE_CTRL_T record{.mask = {0xFFFF, 0xF231, 0xFFFF, 0, 0xFFFF},
                                    .value = {cfg.bss_enable, u16(switches),
                                              mask_of_enabled_groups<&VOW_GROUP_CFG::airtime_ctrl_en>(pAd), 0,
                                              mask_of_enabled_groups<&VOW_GROUP_CFG::rate_ctrl_en>(pAd)}};
    return QlCmdSetVoWFeatureCtrl(pAd, &record);
}

// --- airtime of received frames -------------------------------------------------------------------------------------
Status vow_set_rx_airtime(VSMP_ADAPTER *pAd, u16 cmd, u16 subcmd)
{
    constexpr u16 SWITCH = 1, ALLOCATION = 2, PARAMETERS = 3, TIMES = 4;
    const VOW_RX_AT_CFG &cfg = pAd->vow_rx_time_cfg;
    VOW_RX_AT_CTRL_T record{.field = cmd, .sub_item = subcmd};
    if (cmd == SWITCH && subcmd == VOW_RX_AT_AIRTIME_EN)
        record.value[0] = cfg.rx_airtime_en != 0;
    else if (cmd == ALLOCATION && subcmd == VOW_RX_AT_COUNTER_CLR)
        record.value[0] = TRUE;
    else if (cmd == PARAMETERS && subcmd == VOW_RX_AT_ED_OFFSET)
        record.value[0] = cfg.ed_offset & 0x1F;
    else if ((cmd == SWITCH || cmd == ALLOCATION) && subcmd == 2)
        LOG(LOG_BF, LOG_ERROR, "%s:(Not implemented yet = 0x%x)\n", __func__, subcmd);
    else if (cmd >= SWITCH && cmd <= TIMES)
        LOG(LOG_BF, LOG_ERROR, "%s:(No such sub command = 0x%x)\n", __func__, subcmd);
    else
        LOG(LOG_BF, LOG_ERROR, NO_SUCH_COMMAND, __func__, cmd);
    return QlCmdSetVoWRxAirtimeCtrl(pAd, &record);
}

// Tells the firmware which backoff times count as airtime of received frames. offset: position of "idx" and "choice" in
// the record.
static Status send_rx_wmm_mapping(VSMP_ADAPTER *pAd, u16 subcmd, u32 offset, u8 idx, u8 choice)
{
    VOW_RX_AT_CTRL_T record{.field = 2, .sub_item = subcmd};
    write_record_value(record, offset, idx);
    write_record_value(record, offset + 1, choice);
    return QlCmdSetVoWRxAirtimeCtrl(pAd, &record);
}

// Selects the backoff times for one of the card's own MAC addresses: om_wmm_backoff if om_wmm_sel is 1, wmm_backoff if
// it is 0.
Status vow_set_wmm_selection(VSMP_ADAPTER *pAd, u8 own_mac_idx)
{
    if (own_mac_idx >= WMM_SET_NUM)
        return STATUS_FAIL;
    return send_rx_wmm_mapping(pAd, VOW_RX_AT_OM_WMM_SEL, 28, own_mac_idx,
                               pAd->vow_rx_time_cfg.om_wmm_sel[own_mac_idx]);
}

// Selects the WMM set whose backoff times (wmm_backoff) count for a BSS.
Status vow_set_mbss2wmm_map(VSMP_ADAPTER *pAd, u8 bss_idx)
{
    if (bss_idx >= VOW_GROUP_NUM)
        return STATUS_FAIL;
    return send_rx_wmm_mapping(pAd, VOW_RX_AT_BSS_WMM_MAP, 32, bss_idx, pAd->vow_rx_time_cfg.bss2wmm_map[bss_idx]);
}

Status vow_set_backoff_time(VSMP_ADAPTER *pAd, u8 target)
{
    const VOW_RX_AT_CFG &cfg = pAd->vow_rx_time_cfg;
    const std::span<const u16> times_by_target[] = {
        cfg.wmm_backoff[0],       cfg.wmm_backoff[1], cfg.wmm_backoff[2],        cfg.wmm_backoff[3],
        cfg.repeater_wmm_backoff, cfg.om_wmm_backoff, {&cfg.non_qos_backoff, 1}, {&cfg.obss_backoff, 1}};
    static_assert(std::size(times_by_target) == VOW_BACKOFF_OBSS + 1);

    VOW_RX_AT_CTRL_T record{.field = 3, .sub_item = VOW_RX_AT_BACKOFF_TIME};
    if (target >= std::size(times_by_target)) {
        LOG(LOG_BF, LOG_ERROR, NO_SUCH_COMMAND, __func__, target);
        return QlCmdSetVoWRxAirtimeCtrl(pAd, &record);
    }
    const std::span<const u16> times = times_by_target[target];
    for (u32 ac = 0; ac < times.size(); ac++)
        write_record_value(record, 32 + 2 * ac, le16(times[ac]));
    write_record_value(record, 40, target);
    write_record_value(record, 41, u8(times.size() > 1 ? ALL_ACS : 0));
    return QlCmdSetVoWRxAirtimeCtrl(pAd, &record);
}

bool vow_get_rx_time_counter(VSMP_ADAPTER *pAd, u8 target, u8 band, u32 *time)
{
    constexpr u8 NOT_YET = 3;
    if (target != VOW_RX_TIME_NON_WIFI && target != VOW_RX_TIME_OBSS) {
        LOG(LOG_BF, LOG_ERROR, target == NOT_YET ? "Not implemented yet" : "No such command");
        return false;
    }
    const u32 time_at = target == VOW_RX_TIME_NON_WIFI ? 24 : 32;
    VOW_RX_AT_CTRL_T record{.field = 4, .sub_item = target};
    write_record_value(record, time_at + 4, band);
    if (QlCmdGetVoWRxAirtimeCtrl(pAd, &record) != STATUS_OK)
        return false;
    le32 answer;
    os_move_mem(&answer, record.value + time_at - VALUE_OFFSET, sizeof answer);
    *time = answer;
    return true;
}

// --- airtime estimator and bad-node detector ------------------------------------------------------------------------
static constexpr u16 MODULE_ESTIMATOR = 1, MODULE_BAD_NODE = 2;

Status vow_set_at_estimator(VSMP_ADAPTER *pAd, u16 subcmd)
{
    VOW_MODULE_CTRL_T record{.field = MODULE_ESTIMATOR, .sub_item = subcmd};
    if (subcmd == VOW_AT_EST_ENABLE)
        write_record_value(record, 24, u8(pAd->vow_cfg.at_estimator_en != 0));
    else if (subcmd == VOW_AT_EST_MON_PERIOD)
        write_record_value(record, 26, le16(pAd->vow_cfg.at_monitor_period));
    else
        LOG(LOG_BF, LOG_ERROR, NO_SUCH_COMMAND, __func__, subcmd);
    return QlCmdSetVoWModuleCtrl(pAd, &record);
}

Status vow_set_at_estimator_group(VSMP_ADAPTER *pAd, u16 subcmd, u8 group)
{
    if (group >= VOW_GROUP_NUM)
        return STATUS_FAIL;
    const VOW_GROUP_CFG &cfg = pAd->vow_bss_cfg[group];
    VOW_MODULE_CTRL_T record{.field = MODULE_ESTIMATOR, .sub_item = subcmd};
    if (subcmd == VOW_AT_EST_GROUP_RATIO) {
        write_record_value(record, 28, le32(1u << group));
        write_record_value(record, 32 + 2 * group, le16(cfg.max_ratio));
        write_record_value(record, 64 + 2 * group, le16(cfg.min_ratio));
    } else if (subcmd == VOW_AT_EST_GROUP_BAND) {
        write_record_value(record, 96, group);
        write_record_value(record, 97, u8(cfg.band != 0));
    } else {
        LOG(LOG_BF, LOG_ERROR, NO_SUCH_COMMAND, __func__, subcmd);
    }
    return QlCmdSetVoWModuleCtrl(pAd, &record);
}

Status vow_set_bad_node(VSMP_ADAPTER *pAd, u16 subcmd)
{
    const VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    VOW_MODULE_CTRL_T record{.field = MODULE_BAD_NODE, .sub_item = subcmd};
    if (subcmd == VOW_BN_ENABLE)
        write_record_value(record, 24, u8(cfg.bad_node_en != 0));
    else if (subcmd == VOW_BN_MON_PERIOD)
        write_record_value(record, 26, le16(cfg.bad_node_monitor_period));
    else if (subcmd == VOW_BN_FALLBACK_TH)
        write_record_value(record, 28, u8(cfg.bad_node_fallback_th));
    else if (subcmd == VOW_BN_PER_TH)
        write_record_value(record, 29, u8(cfg.bad_node_per_th));
    else
        LOG(LOG_BF, LOG_ERROR, NO_SUCH_COMMAND, __func__, subcmd);
    return QlCmdSetVoWModuleCtrl(pAd, &record);
}

// --- start of the card ----------------------------------------------------------------------------------------------
namespace {

// Sends the airtime settings at the start of the card: about 450 commands if airtime control is on. Waits for the
// answer to each command, and sends a failed command a second time, since it may set the limits of a guest network.
// After two commands without an answer, sends no more commands.
class InitCommands {
  public:
    explicit InitCommands(VSMP_ADAPTER *adapter) : pAd(adapter), unanswered_max(unanswered() + 2) {}

    template <class... Takes, class... Args>
    void send_while_answered(Status (*send)(VSMP_ADAPTER *, Takes...), Args... args)
    {
        if (unanswered() < unanswered_max && send(pAd, Takes(args)...) != STATUS_OK && unanswered() < unanswered_max)
            ignore_failure(send(pAd, Takes(args)...)); // after a second failure, the firmware keeps its default setting
    }

  private:
    s64 unanswered() const { return pAd->ctl.tx_timeout_fail_count; }
    VSMP_ADAPTER *pAd;
    s64 unanswered_max;
};

void vow_init_sta(VSMP_ADAPTER *pAd, InitCommands &start)
{
    if (!pAd->vow_cfg.en_airtime_fairness)
        pAd->vow_cfg.sta_max_wait_time = 1;
    start.send_while_answered(vow_set_sta_DWRR_max_time);
    if (!is_airtime_limit_or_fairness_on(pAd))
        return;
    start.send_while_answered(vow_set_sta, WCID_NONE, ENUM_VOW_DRR_QUANTUM_ALL_CFG_ITEM);
    for (u32 wcid = 0; wcid < MAX_LEN_OF_MAC_TABLE; wcid++)
        for (const u32 item :
             {ENUM_VOW_DRR_STA_ALL_CFG_ITEM, ENUM_VOW_DRR_STA_BSS_GROUP_CFG_ITEM, ENUM_VOW_DRR_STA_PAUSE_CFG_ITEM})
            start.send_while_answered(vow_set_sta, wcid, item);
}

void vow_init_group(VSMP_ADAPTER *pAd, InitCommands &start)
{
    if (!is_airtime_limit_or_fairness_on(pAd))
        return;
    start.send_while_answered(vow_set_group, 0, ENUM_VOW_GROUP_DWRR_QUANTUM_ALL_CFG_ITEM);
    start.send_while_answered(vow_set_group, 0, ENUM_VOW_GROUP_ALL_GROUPS_CFG_ITEM);
    start.send_while_answered(vow_set_group_DWRR_max_time);
    pAd->vow_cfg.at_estimator_en = TRUE;
    start.send_while_answered(vow_set_at_estimator, VOW_AT_EST_ENABLE);
}

void vow_init_rx(VSMP_ADAPTER *pAd, InitCommands &start)
{
    if (!is_airtime_limit_or_fairness_on(pAd)) {
        pAd->vow_rx_time_cfg.rx_airtime_en = FALSE;
        start.send_while_answered(vow_set_rx_airtime, 1, VOW_RX_AT_AIRTIME_EN);
        return;
    }
    start.send_while_answered(vow_set_rx_airtime, 2, VOW_RX_AT_COUNTER_CLR);
    start.send_while_answered(vow_set_rx_airtime, 1, VOW_RX_AT_AIRTIME_EN);
    start.send_while_answered(vow_set_rx_airtime, 3, VOW_RX_AT_ED_OFFSET);
    for (const u32 target :
         {+VOW_BACKOFF_OBSS, +VOW_BACKOFF_NON_QOS, +VOW_BACKOFF_REPEATER, +VOW_BACKOFF_OM, 0, 1, 2, 3})
        start.send_while_answered(vow_set_backoff_time, target);
    for (u32 bss = 0; bss < VOW_GROUP_NUM; bss++)
        start.send_while_answered(vow_set_mbss2wmm_map, bss);
    for (u32 own_mac = 0; own_mac < WMM_SET_NUM; own_mac++)
        start.send_while_answered(vow_set_wmm_selection, own_mac);
    for (u32 group = 0; group < VOW_GROUP_NUM; group++)
        start.send_while_answered(vow_set_at_estimator_group, VOW_AT_EST_GROUP_RATIO, group);
}

void vow_init_misc(VSMP_ADAPTER *pAd, InitCommands &start)
{
    const auto set_bit = [pAd](u32 offset, u32 bit) { reg_update(pAd, offset, 1u << bit, 1u << bit); };
    set_bit(0x20AFC, 27);
    if (!is_airtime_limit_or_fairness_on(pAd))
        return;
    set_bit(0x21000, 23);
    set_bit(0x214E0, 21);
    set_bit(0x8370, 26);

    vow_restore_quanta(pAd);
    for (u32 id = 0; id < VOW_WATF_LEVEL_NUM; id++)
        start.send_while_answered(vow_set_sta, WCID_NONE, ENUM_VOW_DRR_QUANTUM_CFG_ITEM + id);
}

} // namespace

void vow_restore_quanta(VSMP_ADAPTER *pAd)
{
    constexpr u8 usual[VOW_WATF_LEVEL_NUM] = {6, 12, 16, 20};
    VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    os_move_mem(cfg.vow_sta_dwrr_quantum, cfg.vow_watf_en ? cfg.vow_watf_q_lv : usual, sizeof usual);
}

void vow_init(VSMP_ADAPTER *pAd)
{
    LOG(LOG_BF, LOG_TRACE, "\33[31m%s: start ...\33[m\n", __func__);
    // Client links use the last group. This group has no limits, unless a sixteenth BSS shares it.
    if (pAd->ApCfg.BssidNum <= VOW_CLIENT_LINK_GROUP) {
        VOW_GROUP_CFG &links = pAd->vow_bss_cfg[VOW_CLIENT_LINK_GROUP];
        links.airtime_ctrl_en = links.rate_ctrl_en = FALSE;
    }
    InitCommands start{pAd};
    vow_init_sta(pAd, start);
    vow_init_group(pAd, start);
    vow_init_rx(pAd, start);
    vow_init_misc(pAd, start);
    start.send_while_answered(vow_set_feature_all);
    LOG(LOG_BF, LOG_TRACE, "\33[31m%s: end ...\33[m\n", __func__);
}

// --- start of BSSs, and association of stations ---------------------------------------------------------------------
void vow_group_band_map(VSMP_ADAPTER *pAd, u8 band, u8 group)
{
    constexpr u32 REG_BAND_OF_GROUP = 0x82EC;
    reg_update(pAd, REG_BAND_OF_GROUP, 1u << group, band ? 1u << group : 0);
}

u8 vow_group_of(const MAC_TABLE_ENTRY *entry) { return is_root_ap(entry) ? VOW_CLIENT_LINK_GROUP : entry->func_tb_idx; }

void vow_set_client(VSMP_ADAPTER *pAd, u8 group, u8 wcid)
{
    if (group >= VOW_GROUP_NUM || wcid >= MAX_LEN_OF_MAC_TABLE)
        return;
    pAd->vow_sta_cfg[wcid].group = group;
    for (const u32 item :
         {ENUM_VOW_DRR_STA_BSS_GROUP_CFG_ITEM, ENUM_VOW_DRR_STA_ALL_CFG_ITEM, ENUM_VOW_DRR_STA_PAUSE_CFG_ITEM})
        ignore_failure(vow_set_sta(pAd, wcid, item)); // the firmware then keeps the previous setting of this WCID
}

// Sets up the airtime group of a starting BSS. The group has the same index as the BSS. If the firmware refuses a
// setting, the group keeps its previous setting in the firmware.
void vow_mbss_init(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!is_airtime_limit_or_fairness_on(pAd) || !wdev || u32(wdev->func_idx) >= VOW_GROUP_NUM)
        return;
    const u8 group = u8(wdev->func_idx);
    pAd->vow_bss_cfg[group].band = HcGetBandByWdev(wdev);
    vow_group_band_map(pAd, pAd->vow_bss_cfg[group].band, group);
    ignore_failure(vow_set_at_estimator_group(pAd, VOW_AT_EST_GROUP_BAND, group));
    pAd->vow_rx_time_cfg.bss2wmm_map[group] = HcGetWmmIdx(pAd, wdev);
    ignore_failure(vow_set_mbss2wmm_map(pAd, group));
    vow_set_client(pAd, group, wdev->tr_tb_idx);
}

// Sends to the firmware the longest time that a station waits before its first attempt to send, for each access
// category of a WMM set. The times follow from the EDCA parameters that the BSS announces.
void vow_update_om_wmm(VSMP_ADAPTER *pAd, WDEV *wdev, const EDCA_SET *edca)
{
    constexpr u32 place[WMM_QUE_NUM] = {1, 0, 2, 3}; // indexes of BK, BE, VI and VO in Cwmin and Aifsn
    const EDCA_SET *told = wdev ? wlan_config_get_ht_edca(wdev) : nullptr;
    if (!is_airtime_limit_or_fairness_on(pAd) || !edca || edca->WmmSet >= WMM_SET_NUM || !told || !told->bValid)
        return;
    const bool is_5g = wdev->PhyMode & WMODE_5G;
    const u32 slot = is_5g || pAd->CommonCfg.bUseShortSlotTime[0] ? 9 : 20, sifs = is_5g ? 16 : 10;
    for (u32 ac = 0; ac < WMM_QUE_NUM; ac++) {
        const u32 exponent = std::min<u32>(told->Cwmin[place[ac]], 15), aifsn = told->Aifsn[place[ac]];
        const u32 time = slot * ((1u << exponent) + aifsn - 1) + sifs;
        pAd->vow_rx_time_cfg.wmm_backoff[edca->WmmSet][ac] = u16(std::min(time, 0xFFFFu));
    }
    // if the firmware refuses the times, only its estimate of the airtime is less exact
    ignore_failure(vow_set_backoff_time(pAd, edca->WmmSet));
}
