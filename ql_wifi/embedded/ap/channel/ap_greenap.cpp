#include "ql_wifi/embedded/ap/channel/ap_greenap.h"

#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

namespace {

u32 band_count(const VSMP_ADAPTER *pAd) { return pAd->CommonCfg.dbdc_mode ? HDEV_BAND_NUM : 1; }

void greenap_on_off_by_band(VSMP_ADAPTER *pAd, u8 band, bool is_active, bool wanted)
{
    const auto act = wanted ? pAd->chipOps.EnableGreenAP : pAd->chipOps.DisableGreenAP;
    if (is_active != wanted && act)
        act(pAd, band);
}

void disable_greenap_on_all_bands(VSMP_ADAPTER *pAd)
{
    for (u8 band = 0; band < band_count(pAd); band++)
        greenap_on_off_by_band(pAd, band, IsHcGreenAPActiveByBand(pAd, band), false);
}

void update_greenap_on_all_bands(VSMP_ADAPTER *pAd, GREENAP_CTRL *ctrl)
{
    greenap_check_allow_status(pAd, ctrl);
    for (u8 band = 0; band < band_count(pAd); band++)
        greenap_check_peer_connection_status(pAd, band, IsHcGreenAPActiveByBand(pAd, band), ctrl->greenap_allow);
}

// --- stations that need only one receive chain ----------------------------------------------------------------------
struct BEAMFORMING {
    bool by_explicit, by_implicit; // true: explicit or implicit beamforming is configured
};

bool is_legacy_greenap_station(u8 mode, const BEAMFORMING &bf)
{
    const bool cck = mode == MODE_CCK, ofdm = mode == MODE_OFDM, enter = (cck || ofdm) && !bf.by_implicit;
    LOG(LOG_SEC, LOG_TRACE, "greenap_rule_1, enetr_greenap(%d), B(%d), G(%d)\n", enter, cck, ofdm);
    return enter;
}

bool is_ht_greenap_station(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry, u8 mode, const BEAMFORMING &bf)
{
    const auto supports = pAd->chipOps.ClientSupportsETxBF;
    const bool ht = mode == MODE_HTMIX || mode == MODE_HTGREENFIELD;
    const bool is_formed = bf.by_explicit && supports && supports(pAd, reinterpret_cast<const u8 *>(&entry.HtTxBfCap));
    const u8 *set = entry.HtMcsSet;
    const bool one_stream = !set[1] && !set[2] && !set[3], enter = ht && one_stream && !is_formed && !bf.by_implicit;
    LOG(LOG_SEC, LOG_TRACE, "greenap_rule_2, enetr_greenap(%d), AP_e_i_BF(%d,%d), HT(%d), MSC(0x%x)\n", enter,
        bf.by_explicit, bf.by_implicit, ht, u32(set[0] | set[1] << 8 | set[2] << 16) | u32(set[3]) << 24);
    return enter;
}

bool is_vht_greenap_station(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry, u8 mode, const BEAMFORMING &bf)
{
    const auto supports = pAd->chipOps.ClientSupportsVhtETxBF;
    const bool vht = mode == MODE_VHT;
    const bool is_formed = bf.by_explicit && supports && supports(pAd, reinterpret_cast<const u8 *>(&entry.VhtCapInfo));
    const u16 one = entry.SupportVHTMCS1SS, two = entry.SupportVHTMCS2SS, three = entry.SupportVHTMCS3SS,
              four = entry.SupportVHTMCS4SS;
    const bool enter = vht && one && !two && !three && !four && !is_formed && !bf.by_implicit;
    LOG(LOG_SEC, LOG_TRACE, "greenap_rule_3, enetr_greenap(%d), AP_e_i_BF(%d,%d), VHT(%d), MCS(0x%x,0x%x,0x%x,0x%x)\n",
        enter, bf.by_explicit, bf.by_implicit, vht, one, two, three, four);
    return enter;
}

bool needs_only_one_rx_chain(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    const BEAMFORMING bf{pAd->CommonCfg.ETxBfEnCond != 0, pAd->CommonCfg.ITxBfEn != 0};
    const u8 mode = entry.MaxHTPhyMode.MODE;
    return is_legacy_greenap_station(mode, bf) || is_ht_greenap_station(pAd, entry, mode, bf) ||
           is_vht_greenap_station(pAd, entry, mode, bf);
}

} // namespace

void greenap_init(GREENAP_CTRL *ctrl)
{
    ctrl->greenap_cap = ctrl->greenap_allow = FALSE;
    ctrl->suspend = 0;
}

void greenap_set_capability(GREENAP_CTRL *ctrl, u8 on) { ctrl->greenap_cap = on; }
bool greenap_get_capability(const GREENAP_CTRL *ctrl) { return ctrl->greenap_cap; }

void greenap_check_allow_status(VSMP_ADAPTER *pAd, GREENAP_CTRL *ctrl)
{
    bool ap_up = false, other_up = false;
    for (const WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->if_up_down_state)
            (wdev->wdev_type == WDEV_TYPE_AP ? ap_up : other_up) = true;
    ctrl->greenap_allow = ap_up && !other_up;
    LOG(LOG_SEC, LOG_TRACE, "ap_mode_if_up(%d), non_ap_mode_if_up(%d) --> greenap_allow(%d)\n", ap_up, other_up,
        ctrl->greenap_allow);
}

void greenap_check_peer_connection_status(VSMP_ADAPTER *pAd, u8 band, u8 was_active, u8 allowed)
{
    const bool enter = std::ranges::all_of(pAd->MacTab.Content, [&](const MAC_TABLE_ENTRY &entry) {
        const bool counts = entry.InUse == 1 && entry.EntryType == ENTRY_TYPE_STA_CLIENT &&
                            entry.ConnectionType == CONN_TYPE_INFRA_STA && HcGetBandByWdev(entry.wdev) == band;
        return !counts || needs_only_one_rx_chain(pAd, entry);
    });
    LOG(LOG_SEC, LOG_TRACE, "%s::band_idx(%d), previous_greenap_active(%d),  greenap_allow(%d), greenap_enter(%d)\n",
        __func__, band, was_active, allowed, enter);
    greenap_on_off_by_band(pAd, band, was_active, enter && allowed);
}

void greenap_check_peer_connection_at_link_up_down(VSMP_ADAPTER *pAd, WDEV *wdev, GREENAP_CTRL *ctrl)
{
    BhLock guard{ctrl->lock};
    if (!ctrl->suspend)
        greenap_check_peer_connection_status(pAd, HcGetBandByWdev(wdev), IsHcGreenAPActiveByWdev(wdev),
                                             ctrl->greenap_allow);
}

void greenap_check_when_if_down_up(VSMP_ADAPTER *pAd, GREENAP_CTRL *ctrl, u8)
{
    BhLock guard{ctrl->lock};
    if (ctrl->suspend)
        return;
    LOG(LOG_SEC, LOG_TRACE, "%s\n", __func__);
    update_greenap_on_all_bands(pAd, ctrl);
}

void greenap_exit(VSMP_ADAPTER *pAd, WDEV *wdev, GREENAP_CTRL *ctrl)
{
    LOG(LOG_SEC, LOG_TRACE, "%s\n", __func__);
    BhLock guard{ctrl->lock};
    greenap_on_off_by_band(pAd, HcGetBandByWdev(wdev), IsHcGreenAPActiveByWdev(wdev), false);
}

// Switches Green AP on or off. While Green AP is suspended, only stores the setting, which greenap_resume() then
// applies.
void greenap_proc(VSMP_ADAPTER *pAd, GREENAP_CTRL *ctrl, u8 on)
{
    BhLock guard{ctrl->lock};
    ctrl->greenap_cap = on != 0;
    if (ctrl->suspend)
        return;
    if (on)
        update_greenap_on_all_bands(pAd, ctrl);
    else
        disable_greenap_on_all_bands(pAd);
}

// --- suspension while all receive chains are needed -----------------------------------------------------------------
void greenap_suspend(VSMP_ADAPTER *pAd, GREENAP_CTRL *ctrl, u32 reason)
{
    LOG(LOG_SEC, LOG_TRACE, "%s, reason(0x%x)\n", __func__, reason);
    BhLock guard{ctrl->lock};
    ctrl->suspend |= reason;
    LOG(LOG_SEC, LOG_TRACE, "%s, greenap->suspend(0x%x)\n", __func__, ctrl->suspend);
    disable_greenap_on_all_bands(pAd);
}

void greenap_resume(VSMP_ADAPTER *pAd, GREENAP_CTRL *ctrl, u32 reason)
{
    LOG(LOG_SEC, LOG_TRACE, "%s, reason(0x%x)\n", __func__, reason);
    BhLock guard{ctrl->lock};
    if (ctrl->greenap_cap)
        update_greenap_on_all_bands(pAd, ctrl);
    ctrl->suspend &= ~reason;
    LOG(LOG_SEC, LOG_TRACE, "%s, greenap->suspend(0x%x)\n", __func__, ctrl->suspend);
}

// --- commands to the chip -------------------------------------------------------------------------------------------
void enable_greenap(VSMP_ADAPTER *pAd, u8 band)
{
    LOG(LOG_SEC, LOG_TRACE, "band_idx(%d), enable_greenap\n", band);
    HcSetGreenAPActiveByBand(pAd, band, TRUE);
    if (VSMP_GREENAP_ON_OFF_CTRL(pAd, band, TRUE) != STATUS_OK)
        HcSetGreenAPActiveByBand(pAd, band, FALSE);
}

void disable_greenap(VSMP_ADAPTER *pAd, u8 band)
{
    LOG(LOG_SEC, LOG_TRACE, "band_idx(%d), disable_greenap\n", band);
    HcSetGreenAPActiveByBand(pAd, band, FALSE);
    if (VSMP_GREENAP_ON_OFF_CTRL(pAd, band, FALSE) != STATUS_OK)
        HcSetGreenAPActiveByBand(pAd, band, TRUE);
}

void greenap_show(VSMP_ADAPTER *pAd, const GREENAP_CTRL *ctrl)
{
    constexpr u32 rx_control[HDEV_BAND_NUM] = {0x21220, 0x21320};
    for (u32 i = 0; i < WDEV_NUM_MAX; i++)
        if (const WDEV *wdev = pAd->wdev_list[i])
            LOG(LOG_SEC, LOG_OFF, "\tband(%d), wdev[%d], type(0x%x), up(%d)\n", HcGetBandByWdev(wdev), i,
                wdev->wdev_type, wdev->if_up_down_state);
    LOG(LOG_SEC, LOG_OFF, "\tGREENAP::greenap_cap(%d), greenap_allow(%d), dbdc_mode(%d)\n", ctrl->greenap_cap,
        ctrl->greenap_allow, pAd->CommonCfg.dbdc_mode);
    for (u8 band = 0; band < band_count(pAd); band++) {
        const u32 value = reg_read(pAd, rx_control[band]);
        LOG(LOG_SEC, LOG_OFF, "\tGREENAP::band_idx(%d), greenap_active(%d), rx_stream(0x%x), mode(0x%x)\n", band,
            IsHcGreenAPActiveByBand(pAd, band), value >> 22 & 0xF, value >> 20 & 3);
    }
}
