#include "ql_wifi/txbf/airtime/vow_cfg.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

// --- tokens --------------------------------------------------------------------------------------------------------
static u32 refill_us(const VSMP_ADAPTER *pAd) { return 1u << (pAd->vow_cfg.refill_period & 7); }

// A token is the data or the airtime that a group may use in each refill period. The chip has 16 bits for data and 11
// bits for airtime. A larger token is reduced to the highest value that fits.
u16 vow_convert_rate_token(VSMP_ADAPTER *pAd, u8 which, u8 group)
{
    const VOW_GROUP_CFG &cfg = pAd->vow_bss_cfg[group % VOW_GROUP_NUM];
    const u32 period = refill_us(pAd);
    const u32 rate = which == 1 ? cfg.max_rate : cfg.min_rate;
    const u16 token = u16(std::min(period * rate, 0xFFFFu));
    LOG(LOG_CFG, LOG_TRACE, "%s: period %dus, rate %u, token %u\n", __func__, period, rate, token);
    return token;
}

u16 vow_convert_airtime_token(VSMP_ADAPTER *pAd, u8 which, u8 group)
{
    constexpr u32 available = 1000000;
    const VOW_GROUP_CFG &cfg = pAd->vow_bss_cfg[group % VOW_GROUP_NUM];
    const u32 period = refill_us(pAd);
    const u32 ratio = which == 1 ? cfg.max_ratio : cfg.min_ratio;
    const u16 token = u16(std::min(period * ratio * 8 / 100, 0x7FFu));
    LOG(LOG_CFG, LOG_TRACE, "%s: period %dus, ratio %u, available time %u, token %u\n", __func__, period, ratio,
        available, token);
    return token;
}

// --- defaults ------------------------------------------------------------------------------------------------------
static constexpr VOW_STA_CFG kStation{.dwrr_quantum = {2, 2, 1, 0}};

static constexpr VOW_GROUP_CFG kGroup{
    .min_rate = 10,
    .max_rate = 30,
    .min_ratio = 5,
    .max_ratio = 10,
    .min_rate_bucket_size = 1000,
    .max_rate_bucket_size = 1000,
    .max_backlog_size = 1000,
    .min_airtime_bucket_size = 16,
    .max_airtime_bucket_size = 16,
    .max_wait_time = 16,
    .dwrr_quantum = 16,
    .airtime_ctrl_en = TRUE,
};

static constexpr VOW_FEATURE_CFG kFeature{
    .en_bw_refill = TRUE,
    .en_airtime_fairness = TRUE,
    .en_txop_no_change_bss = TRUE,
    .dbdc0_search_rule = 1,
    .dbdc1_search_rule = 1,
    .refill_period = 5,
    .bss_enable = 0xFFFF,
    .sta_max_wait_time = 64,
    .group_max_wait_time = 64,
    .vow_sta_dwrr_quantum = {6, 12, 16, 20, 24, 28, 32, 36},
    .vow_avg_num = 30,
    .vow_watf_q_lv = {6, 12, 16, 20},
    .vow_sta_frr_quantum = 2,
};

static constexpr u16 kBackoff[] = {358, 322, 169, 97}; // BK, BE, VI, VO

static void set_rx_airtime_defaults(VOW_RX_AT_CFG &cfg)
{
    cfg.ed_offset = 4;
    cfg.obss_backoff = cfg.non_qos_backoff = 322;
    cfg.rx_airtime_en = TRUE;
    for (u32 set = 0; set < WMM_SET_NUM; set++) {
        cfg.om_wmm_sel[set] = 1;
        os_move_mem(cfg.wmm_backoff[set], kBackoff, sizeof kBackoff);
    }
    os_move_mem(cfg.om_wmm_backoff, kBackoff, sizeof kBackoff);
    os_move_mem(cfg.repeater_wmm_backoff, kBackoff, sizeof kBackoff);
}

void vow_set_defaults(VSMP_ADAPTER *pAd)
{
    os_zero_mem(static_cast<Airtime *>(pAd), sizeof(Airtime));
    pAd->vow_cfg = kFeature;
    std::fill(std::begin(pAd->vow_sta_cfg), std::end(pAd->vow_sta_cfg), kStation);
    for (u8 group = 0; group < VOW_GROUP_NUM; group++) {
        VOW_GROUP_CFG &cfg = pAd->vow_bss_cfg[group];
        cfg = kGroup;
        cfg.min_rate_token = vow_convert_rate_token(pAd, 0, group);
        cfg.max_rate_token = vow_convert_rate_token(pAd, 1, group);
        cfg.min_airtime_token = vow_convert_airtime_token(pAd, 0, group);
        cfg.max_airtime_token = vow_convert_airtime_token(pAd, 1, group);
    }
    set_rx_airtime_defaults(pAd->vow_rx_time_cfg);
    pAd->red_en = TRUE;
    pAd->red_next = 2;
}
