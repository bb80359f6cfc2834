// The functions of hdev.h that read and change a band's channel, width, mode and radio state, and that copy its
// settings to its interfaces.
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_band_ctrl.h"
#include "ql_wifi/hw_ctrl/resources/hdev_find.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"

static HDEV_RADIO_CTRL &first_radio(VSMP_ADAPTER *pAd) { return pAd->pHdevCfg->PhyCtrl[0].RadioCtrl; }

static const HDEV_RADIO_CTRL *radio_by_rf(VSMP_ADAPTER *pAd, u8 rf_cap)
{
    const HDEV *band = RcGetHdevByRf(pAd->pHdevCfg, rf_cap);
    return band ? band->pRadioCtrl : nullptr;
}

// Returns the index of the interface's band. For an interface that is down, this is the band that supports its PhyMode.
static u32 band_idx_of(const WDEV *wdev)
{
    if (const HDEV *band = band_of(wdev))
        return band->HdevIdx < HDEV_BAND_NUM ? band->HdevIdx : 0;
    const HDEV_CFG *cfg = wdev->sys_handle ? wdev->sys_handle->pHdevCfg : nullptr;
    const u8 rf = wmode_2_rfic(wdev->PhyMode);
    for (u32 band = 0; cfg && band < cfg->BandNum; band++)
        if (cfg->PhyCtrl[band].RfCap & rf)
            return band;
    return 0;
}

// --- properties of a band ----------------------------------------------------------------------------------------
u8 HcGetRadioChannel(VSMP_ADAPTER *pAd) { return first_radio(pAd).Channel; }
u8 HcGetRadioPhyMode(VSMP_ADAPTER *pAd) { return first_radio(pAd).PhyMode; }
u8 HcGetRadioRfIC(VSMP_ADAPTER *pAd) { return pAd->pHdevCfg->PhyCtrl[0].RfCap; }
AUTO_CH_CTRL *HcGetAutoChCtrl(VSMP_ADAPTER *pAd) { return &pAd->AutoChCtrl; }
QLOAD_CTRL *HcGetQloadCtrl(VSMP_ADAPTER *pAd) { return &pAd->pHdevCfg->PhyCtrl[0].QloadCtrl; }

u8 HcGetChannelByRf(VSMP_ADAPTER *pAd, u8 rf_cap)
{
    const HDEV_RADIO_CTRL *radio = radio_by_rf(pAd, rf_cap);
    return radio ? radio->Channel : 0;
}

u8 HcGetCentralChByRf(VSMP_ADAPTER *pAd, u8 rf_cap)
{
    const HDEV_RADIO_CTRL *radio = radio_by_rf(pAd, rf_cap);
    return radio ? radio->CentralCh : 0;
}

u8 HcGetPhyModeByRf(VSMP_ADAPTER *pAd, u8 rf_cap)
{
    const HDEV_RADIO_CTRL *radio = radio_by_rf(pAd, rf_cap);
    return radio ? radio->PhyMode : 0;
}

s8 HcGetBwByRf(VSMP_ADAPTER *pAd, u8 rf_cap)
{
    const HDEV_RADIO_CTRL *radio = radio_by_rf(pAd, rf_cap);
    return radio ? s8(radio->Bw) : s8(-1);
}

QLOAD_CTRL *HcGetQloadCtrlByRf(VSMP_ADAPTER *pAd, u8 rf_cap)
{
    const HDEV *band = RcGetHdevByRf(pAd->pHdevCfg, rf_cap);
    return band ? &pAd->pHdevCfg->PhyCtrl[band->HdevIdx].QloadCtrl : nullptr;
}

bool HcIsRfSupport(VSMP_ADAPTER *pAd, u8 rf_cap) { return RcGetHdevByRf(pAd->pHdevCfg, rf_cap) != nullptr; }

bool HcIsRfRun(VSMP_ADAPTER *pAd, u8 rf_cap)
{
    const u8 modes = (rf_cap & RF_CAP_2G ? WMODE_2G : 0) | (rf_cap & RF_CAP_5G ? WMODE_5G : 0);
    for (u32 band = 0; band < pAd->pHdevCfg->BandNum; band++)
        if (pAd->pHdevCfg->PhyCtrl[band].RadioCtrl.PhyMode & modes)
            return true;
    return false;
}

u8 HcGetAmountOfBand(VSMP_ADAPTER *pAd) { return pAd->pHdevCfg->BandNum; }

u8 HcGetBandByChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    const HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel);
    return band ? u8(band->HdevIdx) : 0;
}

u8 HcGetExtCha(VSMP_ADAPTER *pAd, u8 channel)
{
    const HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel);
    if (band)
        return band->pRadioCtrl->ExtCha;
    LOG(LOG_ANY, LOG_ERROR, "%s(): Get Hdev by Channel %d faild, not support this RF", __func__, channel);
    return 0;
}

// Returns whether the centre of the band's wide channel is above this 20 MHz channel (EXT_CHA_ABOVE) or below it
// (EXT_CHA_BELOW). At 20 MHz, returns EXT_CHA_NONE. At 80 MHz, the secondary channel may be on the other side.
u8 HcGetCentralChSide(VSMP_ADAPTER *pAd, u8 channel)
{
    const HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel);
    if (!band || band->pRadioCtrl->Bw == BW_20 || band->pRadioCtrl->CentralCh == channel)
        return EXT_CHA_NONE;
    return band->pRadioCtrl->CentralCh > channel ? EXT_CHA_ABOVE : EXT_CHA_BELOW;
}

// --- properties of an interface's band ---------------------------------------------------------------------------
u8 HcGetBandByWdev(const WDEV *wdev) { return u8(band_idx_of(wdev)); }

WDEV *first_open_bss(VSMP_ADAPTER *pAd, u8 band)
{
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->wdev_type == WDEV_TYPE_AP && wdev->if_up_down_state && HcIsRadioAcq(wdev) &&
            HcGetBandByWdev(wdev) == band)
            return wdev;
    return nullptr;
}

bool HcBandHasOtherOpenWdev(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const u8 band = HcGetBandByWdev(wdev);
    for (const WDEV *other : pAd->wdev_list)
        if (other && other != wdev && other->if_up_down_state && HcIsRadioAcq(other) && HcGetBandByWdev(other) == band)
            return true;
    return false;
}

u8 HcGetBw(VSMP_ADAPTER *, const WDEV *wdev)
{
    if (const HDEV *band = band_of(wdev))
        return band->pRadioCtrl->Bw;
    LOG(LOG_ANY, LOG_OFF, "%s(): can't find pHdev for wdev=%d", __func__, wdev->wdev_idx);
    return 255;
}

bool HcIsBandTuned(const VSMP_ADAPTER *pAd, const WDEV *wdev) { return pAd->TunedBands >> HcGetBandByWdev(wdev) & 1; }

bool HcIsBfCapSupport(const WDEV *wdev)
{
    const HDEV *band = band_of(wdev);
    return band && band->pRadioCtrl->IsBfCap;
}

u8 HcGetMgmtQueueIdx(VSMP_ADAPTER *, const WDEV *wdev) { return band_idx_of(wdev) ? 20 : 16; }
u8 HcGetBcnQueueIdx(VSMP_ADAPTER *, const WDEV *wdev) { return band_idx_of(wdev) ? 22 : 18; }
u8 HcGetTxRingIdx(VSMP_ADAPTER *, const WDEV *wdev) { return band_idx_of(wdev) ? 1 : 0; }
u8 HcGetWmmIdx(VSMP_ADAPTER *, const WDEV *wdev) { return band_of(wdev) ? wdev->pHObj->WmmIdx : 0; }

// --- radio states ------------------------------------------------------------------------------------------------
bool HcIsRadioOff(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return pAd->pHdevCfg->PhyCtrl[band_idx_of(wdev)].RadioCtrl.CurStat == RADIO_STAT_OFF;
}

void HcSetRadioCurStatByChannel(VSMP_ADAPTER *pAd, u8 channel, u8 state)
{
    if (HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel))
        band->pRadioCtrl->CurStat = state;
    else
        LOG(LOG_HW, LOG_TRACE, "%s(), Channel %d pHdev = NULL!!!", __func__, channel);
}

static void set_all_radio_states(VSMP_ADAPTER *pAd, u8 state)
{
    for (u32 band = 0; band < pAd->pHdevCfg->BandNum; band++)
        pAd->pHdevCfg->PhyCtrl[band].RadioCtrl.CurStat = state;
}

void HcSetAllSupportedBandsRadioOff(VSMP_ADAPTER *pAd) { set_all_radio_states(pAd, RADIO_STAT_OFF); }
void HcSetAllSupportedBandsRadioOn(VSMP_ADAPTER *pAd) { set_all_radio_states(pAd, RADIO_STAT_ON); }

bool IsHcRadioCurStatOffByWdev(const WDEV *wdev)
{
    if (const HDEV *band = band_of(wdev))
        return band->pRadioCtrl->CurStat == RADIO_STAT_OFF;
    LOG(LOG_HW, LOG_TRACE, "%s(), wdev_idx %d pObj = NULL, return TRUE !!!", __func__, wdev->wdev_idx);
    return true;
}

bool IsHcRadioCurStatOffByChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    if (const HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel))
        return band->pRadioCtrl->CurStat == RADIO_STAT_OFF;
    LOG(LOG_HW, LOG_TRACE, "%s(), Channel %d pHdev = NULL, return TRUE !!!", __func__, channel);
    return true;
}

bool IsHcAllSupportedBandsRadioOff(VSMP_ADAPTER *pAd)
{
    for (u32 band = 0; band < pAd->pHdevCfg->BandNum; band++)
        if (pAd->pHdevCfg->PhyCtrl[band].RadioCtrl.CurStat == RADIO_STAT_ON)
            return false;
    return true;
}

void HcSetGreenAPActiveByBand(VSMP_ADAPTER *pAd, u8 band, u8 active)
{
    if (band < pAd->pHdevCfg->BandNum)
        pAd->pHdevCfg->PhyCtrl[band].RadioCtrl.GreenAPActive = active;
}

bool IsHcGreenAPActiveByBand(VSMP_ADAPTER *pAd, u8 band)
{
    return band < pAd->pHdevCfg->BandNum && pAd->pHdevCfg->PhyCtrl[band].RadioCtrl.GreenAPActive;
}

bool IsHcGreenAPActiveByWdev(const WDEV *wdev)
{
    const HDEV *band = band_of(wdev);
    return band && band->pRadioCtrl->GreenAPActive;
}

// --- settings that a band copies to its interfaces ---------------------------------------------------------------
static void log_unsupported_mode(const char *caller, u8 mode)
{
    LOG(LOG_ANY, LOG_ERROR, "%s(): Update PhyMode %d faild, not support this RF", caller, mode);
}

// Finds the band that supports the channel. Null: no band supports it, which is logged.
static HDEV *find_band_to_update(VSMP_ADAPTER *pAd, const char *caller, u8 channel)
{
    HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel);
    if (!band)
        LOG(LOG_ANY, LOG_ERROR, "%s(): Update Channel %d faild, not support this RF", caller, channel);
    return band;
}

bool HcUpdatePhyMode(VSMP_ADAPTER *pAd, u8 phy_mode)
{
    HDEV *band = RcGetHdevByPhyMode(pAd->pHdevCfg, phy_mode);
    if (!band) {
        log_unsupported_mode(__func__, phy_mode);
        return false;
    }

    HDEV_RADIO_CTRL *radio = band->pRadioCtrl;
    if (mode_fits_channel(phy_mode, radio->Channel)) {
        radio->PhyMode |= phy_mode;
    } else {
        radio->PhyMode = phy_mode;
        radio->Channel = default_channel(phy_mode);
        radio->IsChannelSet = FALSE;
        RcUpdateBandCtrl(pAd->pHdevCfg);
    }

    each_wdev_of_band(band, [radio](WDEV *wdev) {
        wdev->channel = radio->Channel;
        wlan_operate_set_ext_cha(wdev, radio->ExtCha);
        LOG(LOG_ANY, LOG_OFF, "%s(): Update PhyMode for all wdev for this band PhyMode:%d,Channel=%d",
            "HcUpdatePhyMode", radio->PhyMode, radio->Channel);
    });
    return true;
}

void HcSetPhyMode(VSMP_ADAPTER *pAd, u8 phy_mode)
{
    if (HDEV *band = RcGetHdevByPhyMode(pAd->pHdevCfg, phy_mode))
        band->pRadioCtrl->PhyMode = phy_mode;
    else
        log_unsupported_mode(__func__, phy_mode);
}

static void copy_channel_to_wdev(WDEV *wdev, const HDEV_RADIO_CTRL &radio)
{
    wdev->channel = radio.Channel; // PhyMode stays as it is
    wlan_operate_set_ext_cha(wdev, radio.ExtCha);
    LOG(LOG_ANY, LOG_INFO, "%s(): Update PhyMode for wdev%d for this band PhyMode:%d,Channel=%d", "HcUpdateChannel",
        wdev->wdev_idx, wdev->PhyMode, radio.Channel);
}

bool HcUpdateChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    HDEV *band = find_band_to_update(pAd, __func__, channel);
    if (!band)
        return false;
    band->pRadioCtrl->Channel = channel;
    band->pRadioCtrl->IsChannelSet = channel != 0;
    if (!mode_fits_channel(band->pRadioCtrl->PhyMode, channel))
        return false;
    LOG(LOG_ANY, LOG_INFO, "Is the same band,.not need to do more change");

    // null at boot, when the channel is chosen before the band has an interface
    const WDEV *first = band->ObjNum ? wdev_of(list_entry<&HDEV_OBJ::list>(band->DevObjList.next)) : nullptr;
    if (!first)
        return true;
    const u8 old_channel = first->channel;
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->channel == old_channel)
            copy_channel_to_wdev(wdev, *band->pRadioCtrl);
    return true;
}

void HcUpdateRadio(VSMP_ADAPTER *pAd, u8 bw, u8 central_channel, u8 central_channel2)
{
    HDEV *band = find_band_to_update(pAd, __func__, central_channel);
    if (!band)
        return;
    HDEV_RADIO_CTRL *radio = band->pRadioCtrl;
    radio->Bw = bw;
    radio->CentralCh = central_channel;
    radio->Channel2 = central_channel2;
    each_wdev_of_band(band, [central_channel](WDEV *wdev) { wdev->CentralChannel = central_channel; });
}

void HcUpdateExtCha(VSMP_ADAPTER *pAd, u8 channel, u8 ext_cha)
{
    if (HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel))
        band->pRadioCtrl->ExtCha = ext_cha;
    else
        LOG(LOG_ANY, LOG_ERROR, "%s(): Get Hdev by Channel %d faild, not support this RF", __func__, channel);
}

void HcBbpSetBwByChannel(VSMP_ADAPTER *pAd, u8, u8 channel)
{
    if (const HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel))
        AsicSetBW(pAd, decide_phy_bw_by_channel(pAd, channel), u8(band->HdevIdx));
    else
        LOG(LOG_ANY, LOG_OFF, "%s(): can't find pHdev for Channel=%d", __func__, channel);
}

bool HcUpdateCsaCntByChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    HDEV *band = find_band_to_update(pAd, __func__, channel);
    if (!band)
        return false;
    if (pAd->Dot11_H.RDMode == RD_SILENCE_MODE)
        return true;
    each_wdev_of_band(band, [pAd](WDEV *wdev) {
        pAd->Dot11_H.IsSwitchAnnounced = TRUE;
        wdev->csa_count = pAd->Dot11_H.CSPeriod;
        UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
    });
    return true;
}

// Calls "change" for each interface of the band that supports the channel.
template <class Change>
static void change_tx_pause_of_band(VSMP_ADAPTER *pAd, const char *caller, u8 channel, Change change)
{
    if (HDEV *band = RcGetHdevByChannel(pAd->pHdevCfg, channel))
        each_wdev_of_band(band, change);
    else
        LOG(LOG_ANY, LOG_ERROR, "%s(): Channel %d faild, not support this RF", caller, channel);
}

void HcSuspendMSDUTxByChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    change_tx_pause_of_band(pAd, __func__, channel, [pAd](WDEV *wdev) { VSMPSuspendMsduTransmission(pAd, wdev); });
}

void HcUpdateMSDUTxAllowByChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    change_tx_pause_of_band(pAd, __func__, channel, [pAd, channel](WDEV *wdev) {
        if (wdev->channel == channel)
            VSMPResumeMsduTransmission(pAd, wdev);
        else
            VSMPSuspendMsduTransmission(pAd, wdev);
    });
}

bool hc_radio_acquire(const WDEV *wdev, u8 bw, u8 ext_cha)
{
    const HDEV *band = band_of(wdev);
    if (!band || !wdev->sys_handle)
        return false;
    const HDEV_RADIO_CTRL &radio = *band->pRadioCtrl;
    const bool in_force = bw == radio.Bw && ext_cha == radio.ExtCha;
    const bool narrows_others = bw < radio.Bw && band->ObjNum > 1;
    return !in_force && !narrows_others;
}
