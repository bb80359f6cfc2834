#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev_band_ctrl.h"
#include "ql_wifi/hw_ctrl/resources/hdev_find.h"
#include "ql_wifi/hw_ctrl/resources/hdev_omac.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

// --- finding a band ----------------------------------------------------------------------------------------------
HDEV *RcGetHdevByRf(HDEV_CFG *cfg, u8 rf_cap)
{
    for (u32 band = 0; band < cfg->BandNum; band++)
        if (cfg->PhyCtrl[band].RfCap & rf_cap)
            return &cfg->Hdev[band];
    return nullptr;
}

HDEV *RcGetHdevByChannel(HDEV_CFG *cfg, u8 channel)
{
    HDEV *band = is_5g_channel(channel) ? nullptr : RcGetHdevByRf(cfg, RF_CAP_2G);
    if (!band)
        band = RcGetHdevByRf(cfg, RF_CAP_5G);
    if (!band)
        LOG(LOG_HW, LOG_ERROR, "%s():Err! Update PhyMode failed, no phyctrl support this channel=%d!", __func__,
            channel);
    return band;
}

HDEV *RcGetHdevByPhyMode(HDEV_CFG *cfg, u8 phy_mode)
{
    const u8 rf_cap = (phy_mode & WMODE_2G ? RF_CAP_2G : 0) | (phy_mode & WMODE_5G ? RF_CAP_5G : 0);
    HDEV *band = RcGetHdevByRf(cfg, rf_cap);
    if (!band && log_wanted(LOG_HW, LOG_ERROR)) {
        char *modes = wmode_2_str(phy_mode);
        LOG(LOG_HW, LOG_ERROR, "%s():Err! chip not support this PhyMode:%s !", __func__, modes ? modes : "");
        os_free_mem(modes);
    }
    return band;
}

// --- initialisation ----------------------------------------------------------------------------------------------
Status HcCfgInit(VSMP_ADAPTER *pAd)
{
    auto *cfg = os_alloc_zeroed<HDEV_CFG>(pAd);
    if (cfg)
        cfg->pAd = pAd;
    if (!cfg || WcInit(cfg) != STATUS_OK) {
        LOG(LOG_HW, LOG_TRACE, "%s(): Allocate Hardware device Configure  fail!!", __func__);
        os_free_mem(cfg);
        return STATUS_FAIL;
    }
    WtcInit(cfg);
    pAd->pHdevCfg = cfg;
    return STATUS_OK;
}

static void unbind_interface(HDEV_OBJ *obj)
{
    HDEV_CFG *cfg = obj->pHdev->pHdevCfg;
    if (WDEV *wdev = wdev_of(obj))
        wdev->pHObj = nullptr;
    cfg->pObj[obj->ObjIdx] = nullptr;
    list_del(&obj->list);
    obj->pHdev->ObjNum--;
    obj->pHdev = nullptr;
}

static void unbind_all_interfaces(HDEV_CFG *cfg)
{
    for (HDEV_OBJ *obj : cfg->pObj) {
        if (!obj)
            continue;
        release_all_repeater_clients(obj);
        unbind_interface(obj);
    }
}

void HcCfgExit(VSMP_ADAPTER *pAd)
{
    HDEV_CFG *cfg = pAd->pHdevCfg;
    if (!cfg)
        return;
    WtcExit(cfg);
    unbind_all_interfaces(cfg);
    WcExit(cfg);
    os_free_mem(cfg);
    pAd->pHdevCfg = nullptr;
}

static bool serves_both_bands(u8 rf_ic_type)
{
    constexpr u8 types[] = {2, 4, 9, 10, 13, 14, 15, 16, 17, 19, 20, 24, 25, 26, 255};
    for (u8 type : types)
        if (type == rf_ic_type)
            return true;
    return false;
}

static u8 rf_cap_of_band(VSMP_ADAPTER *pAd, u32 band, u8 dbdc_mode)
{
    u16 antenna = 0; // includes the board type, unlike pAd->Antenna
    vs54xx_eeprom_read16(pAd, E2P_ANTENNA, &antenna);
    const u8 board_type = antenna >> 12 & 3; // RF_CAP_2G or RF_CAP_5G: the card supports only this band
    if (board_type == RF_CAP_2G || board_type == RF_CAP_5G)
        return board_type;
    if (!serves_both_bands(pAd->RfIcType))
        return RF_CAP_2G;
    return dbdc_mode && pAd->chipOps.GetRfIcByBand ? pAd->chipOps.GetRfIcByBand(pAd, band) : RF_CAP_2G | RF_CAP_5G;
}

static void HdevInit(HDEV_CFG *cfg, u32 idx, HDEV_RADIO_CTRL *radio)
{
    if (idx >= HDEV_BAND_NUM) {
        LOG(LOG_HW, LOG_ERROR, "%s: HdevIdx:%d >= %d", __func__, idx, HDEV_BAND_NUM);
        return;
    }
    HDEV &band = cfg->Hdev[idx];
    band.HdevIdx = idx;
    band.pRadioCtrl = radio;
    list_init(&band.DevObjList);
    band.ObjNum = 0;
    band.pHdevCfg = cfg;
}

static void RcRadioInit(HDEV_CFG *cfg, u8 dbdc_mode)
{
    VSMP_ADAPTER *pAd = cfg->pAd;
    cfg->BandNum = (pAd->chipCap.asic_feature_flags & ASIC_CAP_DBDC) && dbdc_mode ? 2 : 1;
    LOG(LOG_HW, LOG_ERROR, "%s(): DbdcMode=%d, ConcurrentBand=%d", __func__, dbdc_mode, cfg->BandNum);

    for (u32 band = 0; band < cfg->BandNum; band++) {
        HDEV_PHY_CTRL &phy = cfg->PhyCtrl[band];
        phy.RfCap = rf_cap_of_band(pAd, band, dbdc_mode);
        const bool on_2g = phy.RfCap & RF_CAP_2G;
        phy.RadioCtrl = {.BandIdx = u8(band),
                         .CurStat = RADIO_STAT_ON,
                         .PhyMode = on_2g ? WMODE_B : WMODE_A,
                         .Channel = on_2g ? FIRST_CHANNEL_2G : FIRST_CHANNEL_5G,
                         .ExtCha = EXT_CHA_UNASSIGNED,
                         .IsBfCap = cfg->BandNum == 1};
        LOG(LOG_HW, LOG_ERROR, "%s(): pRadioCtrl=%p,Band=%d,rfcap=%d,channel=%d,PhyMode=%d", __func__, &phy.RadioCtrl,
            band, phy.RfCap, phy.RadioCtrl.Channel, phy.RadioCtrl.PhyMode);
        HdevInit(cfg, band, &phy.RadioCtrl);
    }
    RcUpdateBandCtrl(cfg);
}

void HcRadioInit(VSMP_ADAPTER *pAd, u8, u8 dbdc_mode)
{
    HDEV_CFG *cfg = pAd->pHdevCfg;
    // Releases resources that the last close could not release, because the chip refused or the card was gone.
    unbind_all_interfaces(cfg);
    cfg->OmacBitmap = cfg->ReptOmacBitmap = 0;
    WcReset(cfg);
    WtcReset(cfg);
    RcRadioInit(cfg, dbdc_mode);
}

// --- binding of interfaces to bands --------------------------------------------------------------------------------
static void RcReleaseBandForObj(HDEV_OBJ *obj)
{
    ReleaseOmacIdx(obj->pHdev->pHdevCfg, obj->Type, obj->OmacIdx);
    if (obj->bWmmAcquired)
        WcReleaseEdca(obj);
    unbind_interface(obj);
}

static void update_radio_from_wdev(HDEV_RADIO_CTRL *radio, const WDEV *wdev)
{
    const u8 mode = wdev->PhyMode;
    if (wdev->wdev_type == WDEV_TYPE_STA && mode) {
        radio->PhyMode = mode;
        radio->Channel = wdev->channel;
        radio->IsChannelSet = TRUE;
    } else if (wmode_band_equal(mode, radio->PhyMode)) {
        radio->PhyMode |= mode;
    } else if (wdev->wdev_idx == 0) {
        radio->PhyMode = mode;
        radio->Channel = wdev->channel;
        radio->IsChannelSet = FALSE;
    }
    if (radio->IsChannelSet || wdev->wdev_type == WDEV_TYPE_APCLI || !wdev->channel)
        return;
    radio->Channel = wdev->channel;
    radio->IsChannelSet = TRUE;
}

static HDEV_OBJ *RcAcquiredBandForObj(HDEV_CFG *cfg, WDEV *wdev)
{
    const u8 slot = u8(wdev->wdev_idx);
    if (HDEV_OBJ *bound = cfg->pObj[slot]) {
        release_all_repeater_clients(bound);
        RcReleaseBandForObj(bound);
    }
    HDEV *band = RcGetHdevByPhyMode(cfg, wdev->PhyMode);
    if (!band)
        return nullptr;
    update_radio_from_wdev(band->pRadioCtrl, wdev);

    HDEV_OBJ *obj = &cfg->Obj[slot];
    obj->ObjIdx = slot;
    obj->Type = u8(wdev->wdev_type);
    obj->OmacIdx = u8(GetOmacIdx(cfg, obj->Type, wdev->func_idx));
    obj->WmmIdx = 0;
    obj->bWmmAcquired = FALSE;
    obj->RefCnt = 0;
    list_init(&obj->ReptList);
    obj->pHdev = band;
    list_append(&band->DevObjList, &obj->list);
    band->ObjNum++;
    cfg->pObj[slot] = obj;
    LOG(LOG_HW, LOG_INFO, "%s(): BandIdx:%d, PhyMode=%d,Channel=%d,pHdev=%p,pHdevObj=%p", __func__, band->HdevIdx,
        band->pRadioCtrl->PhyMode, band->pRadioCtrl->Channel, band, obj);
    RcUpdateBandCtrl(cfg);
    return obj;
}

bool HcAcquireRadioForWdev(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (u8(wdev->wdev_idx) >= HDEV_OBJ_NUM)
        return false;
    HDEV_OBJ *obj = RcAcquiredBandForObj(pAd->pHdevCfg, wdev);
    // RcAcquiredBandForObj() sleeps during a firmware command. Meanwhile, the thread that programs the chip may run a
    // delayed request to close the interface, which releases the band.
    if (!obj || !obj->pHdev)
        return false;

    HDEV_RADIO_CTRL *radio = obj->pHdev->pRadioCtrl;
    const bool same_band = wmode_band_equal(wdev->PhyMode, radio->PhyMode);
    // only the first interface sets the band's channel: later, stations may be connected there
    const bool first = obj->pHdev->ObjNum == 1;
    if (first && same_band && wdev->channel && mode_fits_channel(wdev->PhyMode, wdev->channel))
        radio->Channel = wdev->channel;
    if (!same_band)
        wdev->PhyMode = radio->PhyMode;
    wdev->channel = radio->Channel;
    if (!first) // the radio is tuned already
        wdev->CentralChannel = radio->CentralCh;

    wdev->pHObj = obj;
    wdev->OmacIdx = obj->OmacIdx;
    wlan_operate_init(wdev);
    return true;
}

void HcReleaseRadioForWdev(VSMP_ADAPTER *, WDEV *wdev)
{
    HDEV_OBJ *obj = wdev->pHObj;
    if (!obj) {
        LOG(LOG_HW, LOG_ERROR, "%s():can't find pObj", __func__);
        return;
    }
    {
        BhLock guard{obj->RefCntLock};
        if (obj->RefCnt) {
            LOG(LOG_HW, LOG_OFF, "%s(): there are other link reference the Obj", __func__);
            return;
        }
    }
    RcReleaseBandForObj(obj);
    // clears the pause that a scan has set, because the end of the scan resumes only interfaces that are up
    flags_clear(&wdev->ForbidTx, FORBID_TX_SUSPENDED);
}

bool HcIsRadioAcq(const WDEV *wdev) { return wdev->pHObj != nullptr; }
