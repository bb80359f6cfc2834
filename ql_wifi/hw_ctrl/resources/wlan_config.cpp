#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static constexpr WLAN_CONFIG kFirstConfig{.ht = {.ext_cha = EXT_CHA_UNASSIGNED,
                                                 .ht_bw = HT_BW_20M,
                                                 .ht_stbc = 1,
                                                 .ht_ldpc = 1,
                                                 .ht_gi = 1,
                                                 .ht_protect_en = 1,
                                                 .frag_thld = 2346,
                                                 .rts_pkt_thld = 2,
                                                 .rts_len_thld = 2347},
                                          .vht = {.vht_bw = VHT_BW_80M, .vht_stbc = 1, .vht_ldpc = 1}};
static constexpr HT_OPER kFirstHtOper{.frag_thld = 2346, .rts_pkt_thld = 2, .rts_len_thld = 2347};

// --- slots of the interfaces -------------------------------------------------------------------------------------
void wpf_config_init(VSMP_ADAPTER *pAd)
{
    os_zero_mem(&pAd->wpf_ctrl, sizeof pAd->wpf_ctrl);
    for (u32 idx = 0; idx < WPF_SLOT_NUM; idx++) {
        pAd->wpf_ctrl.entry[idx].idx = u8(idx);
        pAd->wpf_ctrl.entry[idx].config = kFirstConfig;
    }
}

void wpf_config_exit(VSMP_ADAPTER *pAd) { os_zero_mem(&pAd->wpf_ctrl, sizeof pAd->wpf_ctrl); }

static bool bind_config_slot(WPF_CTRL &pool, WDEV *wdev)
{
    for (WPF_ENTRY &slot : pool.entry) {
        if (slot.pWdev)
            continue;
        slot.pWdev = wdev;
        wdev->wpf_cfg = &slot.config;
        wdev->wpf_op = &slot.operate;
        return true;
    }
    LOG(LOG_ANY, LOG_ERROR, "%s:[ERROR] wdev_cfg is full!", "wpf_init");
    return false;
}

// Calls act(wdev) for each interface that the card can have, BSSs before client links. Stops when act() returns false.
template <class Do>
static void each_possible_wdev(VSMP_ADAPTER *pAd, Do act)
{
    for (u32 idx = 0; idx < pAd->chipCap.mbss_max_num && idx < MAX_MBSSID_NUM; idx++)
        if (!act(&pAd->ApCfg.MBSSID[idx].wdev))
            return;
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (!act(&link.wdev))
            return;
}

void wpf_init(VSMP_ADAPTER *pAd)
{
    each_possible_wdev(pAd, [pAd](WDEV *wdev) { return wdev->wpf_cfg || bind_config_slot(pAd->wpf_ctrl, wdev); });
}

void wpf_exit(VSMP_ADAPTER *pAd)
{
    each_possible_wdev(pAd, [pAd](WDEV *wdev) {
        for (WPF_ENTRY &slot : pAd->wpf_ctrl.entry)
            if (slot.pWdev == wdev)
                slot.pWdev = nullptr;
        wdev->wpf_cfg = nullptr;
        wdev->wpf_op = nullptr;
        return true;
    });
}

// --- access to one field in an interface's slot ----------------------------------------------------------------------
template <class Part, class Value>
static Value get_slot_field(const WDEV *wdev, Part WLAN_CONFIG::*part, Value Part::*field)
{
    return wdev->wpf_cfg ? wdev->wpf_cfg->*part.*field : Value{};
}
template <class Part, class Value>
static Value get_slot_field(const WDEV *wdev, Part WLAN_OPERATE::*part, Value Part::*field)
{
    return wdev->wpf_op ? wdev->wpf_op->*part.*field : Value{};
}
template <class Part, class Value>
static void set_slot_field(WDEV *wdev, Part WLAN_CONFIG::*part, Value Part::*field, std::type_identity_t<Value> value)
{
    if (wdev->wpf_cfg)
        wdev->wpf_cfg->*part.*field = value;
}
template <class Part, class Value>
static void set_slot_field(WDEV *wdev, Part WLAN_OPERATE::*part, Value Part::*field, std::type_identity_t<Value> value)
{
    if (wdev->wpf_op)
        wdev->wpf_op->*part.*field = value;
}

static constexpr auto PHY = &WLAN_CONFIG::phy;
static constexpr auto HT = &WLAN_CONFIG::ht;
static constexpr auto VHT = &WLAN_CONFIG::vht;
static constexpr auto OP_PHY = &WLAN_OPERATE::phy;
static constexpr auto OP_HT = &WLAN_OPERATE::ht;
static constexpr auto OP_STATUS = &WLAN_OPERATE::ht_status;
static constexpr auto OP_VHT = &WLAN_OPERATE::vht;

// --- derived values ----------------------------------------------------------------------------------------------
void freq_cfg_adjust(u8 ht_bw, u8 vht_bw, u8 *bw)
{
    constexpr u8 wide[] = {BW_40, BW_80, BW_160, BW_8080}; // index: VHT_BW_*
    if (ht_bw != HT_BW_40M)
        *bw = BW_20;
    else
        *bw = vht_bw < std::size(wide) ? wide[vht_bw] : u8(BW_40);
}

static void operate_loader_bw(WLAN_OPERATE *op) { freq_cfg_adjust(op->ht.ht_bw, op->vht.vht_bw, &op->phy.bw); }

static void operate_loader_ht_bw(WLAN_OPERATE *op)
{
    u8 &width = op->ht_status.addht.Info1;
    width = u8((width & ~HT_OP_STA_WIDTH) | (op->ht.ht_bw ? HT_OP_STA_WIDTH : 0));
    operate_loader_bw(op);
}

static void store_secondary_channel_offset(WLAN_OPERATE *op, u8 ext_cha)
{
    u8 &offset = op->ht_status.addht.Info1;
    op->ht.ext_cha = ext_cha;
    offset = u8((offset & ~HT_OP_OFFSET) | (ext_cha & HT_OP_OFFSET));
}

// --- configured values -------------------------------------------------------------------------------------------
u8 wlan_config_get_tx_stream(const WDEV *wdev) { return get_slot_field(wdev, PHY, &PHY_CFG::tx_stream); }
void wlan_config_set_tx_stream(WDEV *wdev, u8 streams) { set_slot_field(wdev, PHY, &PHY_CFG::tx_stream, streams); }
u8 wlan_config_get_rx_stream(const WDEV *wdev) { return get_slot_field(wdev, PHY, &PHY_CFG::rx_stream); }
void wlan_config_set_rx_stream(WDEV *wdev, u8 streams) { set_slot_field(wdev, PHY, &PHY_CFG::rx_stream, streams); }

u8 wlan_config_get_ack_policy(const WDEV *wdev, u8 ac)
{
    return wdev->wpf_cfg && ac < WMM_QUE_NUM ? wdev->wpf_cfg->phy.ack_policy[ac] : 0;
}

void wlan_config_set_ack_policy(WDEV *wdev, const u8 *policy)
{
    if (wdev->wpf_cfg)
        os_move_mem(wdev->wpf_cfg->phy.ack_policy, policy, WMM_QUE_NUM);
}

void wlan_config_set_ack_policy_all(WPF_CTRL *pool, const u8 *policy)
{
    for (WPF_ENTRY &slot : pool->entry)
        os_move_mem(slot.config.phy.ack_policy, policy, WMM_QUE_NUM);
}

u8 wlan_config_get_configured_ht_bw(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::ht_bw); }
bool wlan_config_is_narrow_for_link(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::narrow_for_link); }
u8 wlan_config_get_ht_bw(const WDEV *wdev)
{
    const bool uses_ht = !wdev->PhyMode || wdev->PhyMode & (WMODE_GN | WMODE_AN); // PhyMode is 0 until a mode is chosen
    return uses_ht && !wlan_config_is_narrow_for_link(wdev) ? wlan_config_get_configured_ht_bw(wdev) : u8(HT_BW_20M);
}
void wlan_config_set_ht_bw(WDEV *wdev, u8 ht_bw)
{
    set_slot_field(wdev, HT, &HT_CFG::ht_bw, ht_bw);
    set_slot_field(wdev, HT, &HT_CFG::narrow_for_link, FALSE);
    wlan_operate_set_ht_bw(wdev, wlan_config_get_ht_bw(wdev));
}
void wlan_config_set_narrow_for_link(WDEV *wdev, u8 narrow)
{
    set_slot_field(wdev, HT, &HT_CFG::narrow_for_link, narrow);
    // A return to 40 MHz waits for the band's restart, because the radio uses 20 MHz until then.
    if (narrow)
        wlan_operate_set_ht_bw(wdev, HT_BW_20M);
}

void wlan_config_set_ht_bw_all(WPF_CTRL *pool, u8 ht_bw)
{
    for (WPF_ENTRY &slot : pool->entry) {
        slot.config.ht.ht_bw = slot.operate.ht.ht_bw = ht_bw;
        slot.config.ht.narrow_for_link = FALSE;
        operate_loader_bw(&slot.operate);
    }
}

u8 wlan_config_get_vht_bw(const WDEV *wdev) { return get_slot_field(wdev, VHT, &VHT_CFG::vht_bw); }
void wlan_config_set_vht_bw(WDEV *wdev, u8 vht_bw)
{
    set_slot_field(wdev, VHT, &VHT_CFG::vht_bw, vht_bw);
    wlan_operate_set_vht_bw(wdev, vht_bw);
}

void wlan_config_set_vht_bw_all(WPF_CTRL *pool, u8 vht_bw)
{
    for (WPF_ENTRY &slot : pool->entry) {
        slot.config.vht.vht_bw = slot.operate.vht.vht_bw = vht_bw;
        operate_loader_bw(&slot.operate);
    }
}

u8 wlan_config_get_ext_cha(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::ext_cha); }
void wlan_config_set_next_ext_cha(WDEV *wdev, u8 ext_cha) { set_slot_field(wdev, HT, &HT_CFG::ext_cha, ext_cha); }
void wlan_config_set_ext_cha(WDEV *wdev, u8 ext_cha)
{
    wlan_config_set_next_ext_cha(wdev, ext_cha);
    wlan_operate_set_ext_cha(wdev, ext_cha);
}

u8 wlan_config_get_ht_stbc(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::ht_stbc); }
void wlan_config_set_ht_stbc(WDEV *wdev, u8 on) { set_slot_field(wdev, HT, &HT_CFG::ht_stbc, on); }
u8 wlan_config_get_ht_ldpc(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::ht_ldpc); }
void wlan_config_set_ht_ldpc(WDEV *wdev, u8 on) { set_slot_field(wdev, HT, &HT_CFG::ht_ldpc, on); }
u8 wlan_config_get_ht_gi(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::ht_gi); }
void wlan_config_set_ht_gi(WDEV *wdev, u8 is_short) { set_slot_field(wdev, HT, &HT_CFG::ht_gi, is_short); }
u8 wlan_config_get_ht_protect_en(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::ht_protect_en); }
void wlan_config_set_ht_protect_en(WDEV *wdev, u8 on) { set_slot_field(wdev, HT, &HT_CFG::ht_protect_en, on); }
u8 wlan_config_get_vht_stbc(const WDEV *wdev) { return get_slot_field(wdev, VHT, &VHT_CFG::vht_stbc); }
void wlan_config_set_vht_stbc(WDEV *wdev, u8 on) { set_slot_field(wdev, VHT, &VHT_CFG::vht_stbc, on); }
u8 wlan_config_get_vht_ldpc(const WDEV *wdev) { return get_slot_field(wdev, VHT, &VHT_CFG::vht_ldpc); }
void wlan_config_set_vht_ldpc(WDEV *wdev, u8 on) { set_slot_field(wdev, VHT, &VHT_CFG::vht_ldpc, on); }

EDCA_SET *wlan_config_get_ht_edca(WDEV *wdev) { return wdev->wpf_cfg ? &wdev->wpf_cfg->ht.edca : nullptr; }
void wlan_config_set_edca_valid(WDEV *wdev, u8 valid)
{
    if (wdev->wpf_cfg)
        wdev->wpf_cfg->ht.edca.bValid = valid;
}

void wlan_config_set_edca_valid_all(WPF_CTRL *pool, u8 valid)
{
    for (WPF_ENTRY &slot : pool->entry)
        slot.config.ht.edca.bValid = valid;
}

u32 wlan_config_get_frag_thld(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::frag_thld); }
void wlan_config_set_frag_thld(WDEV *wdev, u32 bytes) { set_slot_field(wdev, HT, &HT_CFG::frag_thld, bytes); }
u32 wlan_config_get_rts_len_thld(const WDEV *wdev) { return get_slot_field(wdev, HT, &HT_CFG::rts_len_thld); }
void wlan_config_set_rts_len_thld(WDEV *wdev, u32 bytes) { set_slot_field(wdev, HT, &HT_CFG::rts_len_thld, bytes); }
void wlan_config_set_rts_pkt_thld(WDEV *wdev, u8 packets) { set_slot_field(wdev, HT, &HT_CFG::rts_pkt_thld, packets); }

// --- values in use -----------------------------------------------------------------------------------------------
static bool has_operating_config(const WDEV *wdev, const char *caller)
{
    if (wdev->wpf_op)
        return true;
    LOG(LOG_ANY, LOG_ERROR, "%s : Can't find wlan operate for wdev. ", caller);
    return false;
}

void wlan_operate_init(WDEV *wdev)
{
    if (!has_operating_config(wdev, __func__))
        return;
    WLAN_OPERATE *op = wdev->wpf_op;
    op->phy.bw = BW_20;
    op->ht = kFirstHtOper;
    op->vht.vht_bw = VHT_BW_80M;

    const WLAN_CONFIG &config = *wdev->wpf_cfg;
    u8 ext_cha = EXT_CHA_NONE;
    const u8 ht_bw = wlan_config_get_ht_bw(wdev);
    if (ht_bw == HT_BW_40M)
        ext_cha = config.ht.ext_cha == EXT_CHA_NONE ? u8(EXT_CHA_ABOVE) : config.ht.ext_cha;
    wlan_operate_set_ht_bw(wdev, ht_bw == HT_BW_40M ? HT_BW_40M : HT_BW_20M);
    wlan_operate_set_ext_cha(wdev, ext_cha);
    wlan_operate_set_vht_bw(wdev, wdev->PhyMode & WMODE_AC ? config.vht.vht_bw : u8(VHT_BW_20_40M));
    wlan_operate_set_frag_thld(wdev, config.ht.frag_thld);
    wlan_operate_set_rts_len_thld(wdev, config.ht.rts_len_thld);
    wlan_operate_set_rts_pkt_thld(wdev, config.ht.rts_pkt_thld);
}

void wlan_operate_exit(WDEV *wdev)
{
    if (!has_operating_config(wdev, __func__))
        return;
    const u8 state = wdev->wpf_op->state;
    os_zero_mem(wdev->wpf_op, sizeof *wdev->wpf_op);
    wdev->wpf_op->state = state;
}

u8 wlan_operate_get_state(const WDEV *wdev) { return has_operating_config(wdev, __func__) ? wdev->wpf_op->state : 0; }

void wlan_operate_set_state(WDEV *wdev, u8 state)
{
    if (has_operating_config(wdev, __func__))
        wdev->wpf_op->state = state;
}

u8 wlan_operate_get_bw(const WDEV *wdev) { return get_slot_field(wdev, OP_PHY, &PHY_OPER::bw); }

void wlan_operate_set_prim_ch(WDEV *wdev, u8 channel)
{
    if (!wdev->wpf_op)
        return;
    wdev->wpf_op->phy.prim_ch = channel;
    wdev->wpf_op->ht_status.addht.Channel = channel;
}

u8 wlan_operate_get_ht_bw(const WDEV *wdev) { return get_slot_field(wdev, OP_HT, &HT_OPER::ht_bw); }
void wlan_operate_set_ht_bw(WDEV *wdev, u8 ht_bw)
{
    if (!wdev->wpf_op)
        return;
    const u8 cap = wlan_config_get_ht_bw(wdev);
    const bool too_wide = ht_bw > cap;
    if (too_wide)
        LOG(LOG_CFG, LOG_ERROR, "%s(): new ht_bw:%d > cap_ht_bw: %d, correct to cap_ht_bw", __func__, ht_bw, cap);
    wdev->wpf_op->ht.ht_bw = too_wide ? cap : ht_bw;
    operate_loader_ht_bw(wdev->wpf_op);
}

u8 wlan_operate_get_vht_bw(const WDEV *wdev) { return get_slot_field(wdev, OP_VHT, &VHT_OPER::vht_bw); }
void wlan_operate_set_vht_bw(WDEV *wdev, u8 vht_bw)
{
    if (!wdev->wpf_op)
        return;
    const u8 cap = wdev->wpf_cfg->vht.vht_bw;
    const bool too_wide = vht_bw > cap;
    if (too_wide)
        LOG(LOG_CFG, LOG_ERROR, "%s(): new vht_bw:%d > cap_vht_bw: %d, correct to cap_vht_bw", __func__, vht_bw, cap);
    wdev->wpf_op->vht.vht_bw = too_wide ? cap : vht_bw;
    operate_loader_bw(wdev->wpf_op);
}

u8 wlan_operate_get_ext_cha(const WDEV *wdev) { return get_slot_field(wdev, OP_HT, &HT_OPER::ext_cha); }

static bool uses_40mhz_on_channel(const WDEV *wdev, u8 channel)
{
    return wdev && wdev->channel == channel && wlan_operate_get_ht_bw(wdev) != HT_BW_20M;
}

void wlan_operate_set_ext_cha(WDEV *wdev, u8 ext_cha)
{
    if (!wdev->wpf_op)
        return;
    store_secondary_channel_offset(wdev->wpf_op, ext_cha);
    if (!hc_radio_acquire(wdev, wdev->wpf_op->phy.bw, ext_cha))
        return;

    VSMP_ADAPTER *pAd = wdev->sys_handle;
    // All 40 MHz interfaces on a channel have the same extension channel. They keep it if only this interface changes
    // to 20 MHz.
    const auto keeps_side = [wdev](const WDEV *other) {
        return other != wdev && uses_40mhz_on_channel(other, wdev->channel) &&
               wlan_operate_get_state(other) == WLAN_OPER_STATE_OPEN;
    };
    if (ext_cha == EXT_CHA_NONE && std::any_of(std::begin(pAd->wdev_list), std::end(pAd->wdev_list), keeps_side))
        return;
    HcUpdateExtCha(pAd, wdev->channel, ext_cha);
    for (WDEV *other : pAd->wdev_list) {
        if (!uses_40mhz_on_channel(other, wdev->channel) || wlan_operate_get_ext_cha(other) == ext_cha)
            continue;
        store_secondary_channel_offset(other->wpf_op, ext_cha);
        UpdateBeaconHandler(pAd, other, BCN_REASON_IE_CHANGE);
    }
}

void wlan_operate_set_frag_thld(WDEV *wdev, u32 bytes) { set_slot_field(wdev, OP_HT, &HT_OPER::frag_thld, bytes); }

static void send_rts_thld(WDEV *wdev)
{
    if (wdev->wpf_op && HcIsRadioAcq(wdev)) // an interface that is down sends the threshold when it comes up
        // a request that can't be queued is logged; the firmware then keeps its threshold until the interface restarts
        ignore_failure(
            HW_SET_RTS_THLD(wdev->sys_handle, wdev, wdev->wpf_op->ht.rts_pkt_thld, wdev->wpf_op->ht.rts_len_thld));
}

u8 wlan_operate_get_rts_pkt_thld(const WDEV *wdev) { return get_slot_field(wdev, OP_HT, &HT_OPER::rts_pkt_thld); }
void wlan_operate_set_rts_pkt_thld(WDEV *wdev, u8 packets)
{
    set_slot_field(wdev, OP_HT, &HT_OPER::rts_pkt_thld, packets);
    send_rts_thld(wdev);
}

u32 wlan_operate_get_rts_len_thld(const WDEV *wdev) { return get_slot_field(wdev, OP_HT, &HT_OPER::rts_len_thld); }
void wlan_operate_set_rts_len_thld(WDEV *wdev, u32 bytes)
{
    set_slot_field(wdev, OP_HT, &HT_OPER::rts_len_thld, bytes);
    send_rts_thld(wdev);
}

Status set_rts_len_thld_of_band(WDEV *wdev, u32 bytes)
{
    VSMP_ADAPTER *pAd = wdev->sys_handle;
    const u8 band = HcGetBandByWdev(wdev);
    WDEV *serves = HcIsRadioAcq(wdev) ? wdev : first_open_bss(pAd, band);
    if (serves && HW_SET_RTS_THLD_AND_WAIT(pAd, serves, wlan_operate_get_rts_pkt_thld(serves), bytes) != STATUS_OK)
        return STATUS_FAIL;
    for (WDEV *other : pAd->wdev_list) {
        if (!other || HcGetBandByWdev(other) != band)
            continue;
        wlan_config_set_rts_len_thld(other, bytes);
        set_slot_field(other, OP_HT, &HT_OPER::rts_len_thld, bytes);
    }
    return STATUS_OK;
}

HT_OPERATION *wlan_operate_get_addht(WDEV *wdev) { return wdev->wpf_op ? &wdev->wpf_op->ht_status.addht : nullptr; }
u16 wlan_operate_get_non_gf_sta(const WDEV *wdev) { return get_slot_field(wdev, OP_STATUS, &HT_OP_STATUS::non_gf_sta); }
void wlan_operate_set_non_gf_sta(WDEV *wdev, u16 stations)
{
    set_slot_field(wdev, OP_STATUS, &HT_OP_STATUS::non_gf_sta, stations);
}
