#include "ql_wifi/hw_ctrl/resources/hdev_band_ctrl.h"

#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev_find.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

static void add_band_entry(DBDC_BAND_CTRL *list, u8 type, u32 index, u32 band)
{
    if (list->TotalNum < BAND_CTRL_ENTRY_NUM)
        list->Entry[list->TotalNum++] = {type, u8(index), u8(band)};
}

static void send_band_entries(VSMP_ADAPTER *pAd, DBDC_BAND_CTRL *list)
{
    if (const Status status = send_with_one_retry([=] { return AsicSetDbdcCtrl(pAd, list); }); status != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "%s(): Error for conifgure dbdc, ret = %d !", "RcUpdateBandCtrl", status);
}

static bool are_both_bands_enabled(const VSMP_ADAPTER *pAd)
{
    return (pAd->chipCap.asic_feature_flags & ASIC_CAP_DBDC) && pAd->CommonCfg.dbdc_mode;
}

static void add_own_mac_band_entry(const CHIP_CAP &cap, DBDC_BAND_CTRL *list, const HDEV_OBJ &obj)
{
    const u32 band = obj.pHdev->HdevIdx;
    switch (obj.Type) {
    case WDEV_TYPE_AP:
        if (obj.OmacIdx == 0)
            add_band_entry(list, BAND_CTRL_TYPE_BSS, 0, band);
        else
            add_band_entry(list, BAND_CTRL_TYPE_MBSS, obj.OmacIdx - cap.omac_ext_bss_start - 1u, band);
        break;
    case WDEV_TYPE_STA:
    case WDEV_TYPE_ADHOC:
    case WDEV_TYPE_GO:
    case WDEV_TYPE_GC:
    case WDEV_TYPE_APCLI:
        add_band_entry(list, BAND_CTRL_TYPE_BSS, obj.OmacIdx, band);
        break;
    default:
        LOG(LOG_HW, LOG_INFO, "%s(): Current not support this type of WdevType=%d", "rcUpdateBandByType", obj.Type);
    }
}

static HDEV &band_by_rf_or_first(HDEV_CFG *cfg, u8 rf_cap)
{
    HDEV *band = RcGetHdevByRf(cfg, rf_cap);
    return band ? *band : cfg->Hdev[0];
}

// Assigns the MU-MIMO and beamforming engines, which serve only one band. The 5 GHz band gets them if it has an
// interface, otherwise the 2.4 GHz band.
static void assign_mu_and_bf_engines(HDEV_CFG *cfg, DBDC_BAND_CTRL *list)
{
    const HDEV *on_5g = RcGetHdevByRf(cfg, RF_CAP_5G);
    const HDEV &owner = on_5g && on_5g->ObjNum ? *on_5g : band_by_rf_or_first(cfg, RF_CAP_2G);
    if (!owner.pRadioCtrl)
        return;

    add_band_entry(list, BAND_CTRL_TYPE_MU, 0, owner.HdevIdx);
    for (u32 engine = 0; engine < 3; engine++)
        add_band_entry(list, BAND_CTRL_TYPE_BF, engine, owner.HdevIdx);
    for (HDEV_PHY_CTRL &phy : cfg->PhyCtrl)
        phy.RadioCtrl.IsBfCap = &phy.RadioCtrl == owner.pRadioCtrl;
}

template <class Do>
static void each_hdev_obj(HDEV_CFG *cfg, Do act)
{
    for (u32 band = 0; band < cfg->BandNum; band++)
        for (HDEV_OBJ &obj : ListEach<&HDEV_OBJ::list>(&cfg->Hdev[band].DevObjList))
            act(obj);
}

static void add_repeater_band_entries(HDEV_CFG *cfg, DBDC_BAND_CTRL *list)
{
    if (cfg->BandNum < HDEV_BAND_NUM) {
        for (u32 slot = 0; slot < cfg->pAd->chipCap.max_rept_num; slot++)
            add_band_entry(list, BAND_CTRL_TYPE_REPEATER, slot, 0);
        return;
    }
    each_hdev_obj(cfg, [list](HDEV_OBJ &obj) {
        for (const HD_REPT_ENRTY &client : ListEach<&HD_REPT_ENRTY::list>(&obj.ReptList))
            add_band_entry(list, BAND_CTRL_TYPE_REPEATER, client.CliIdx, obj.pHdev->HdevIdx);
    });
}

void RcUpdateBandCtrl(HDEV_CFG *cfg)
{
    VSMP_ADAPTER *pAd = cfg->pAd;
    DBDC_BAND_CTRL list;
    os_zero_mem(&list, sizeof list);
    list.DbdcEnable = pAd->CommonCfg.dbdc_mode;
    if (!are_both_bands_enabled(pAd)) {
        send_band_entries(pAd, &list);
        return;
    }

    each_hdev_obj(cfg, [&](const HDEV_OBJ &obj) { add_own_mac_band_entry(pAd->chipCap, &list, obj); });
    assign_mu_and_bf_engines(cfg, &list);
    for (u8 idx = 0; idx < WcGetWmmNum(cfg); idx++)
        if (cfg->pWmmSet[idx].bValid)
            add_band_entry(&list, BAND_CTRL_TYPE_WMM, idx, cfg->pWmmSet[idx].BandIdx);
    add_band_entry(&list, BAND_CTRL_TYPE_MGMT, 0, 0);
    add_band_entry(&list, BAND_CTRL_TYPE_MGMT, 1, 1);
    add_band_entry(&list, BAND_CTRL_TYPE_PTA, 0, band_by_rf_or_first(cfg, RF_CAP_2G).HdevIdx);
    add_repeater_band_entries(cfg, &list);
    send_band_entries(pAd, &list);
}

static void send_band_entry(const HDEV_OBJ *obj, u8 type, u8 index)
{
    VSMP_ADAPTER *pAd = obj->pHdev->pHdevCfg->pAd;
    if (!are_both_bands_enabled(pAd))
        return;
    DBDC_BAND_CTRL list;
    os_zero_mem(&list, sizeof list);
    list.DbdcEnable = TRUE; // 0 would switch the second band off
    add_band_entry(&list, type, index, obj->pHdev->HdevIdx);
    send_band_entries(pAd, &list);
}

void RcUpdateRepeaterEntry(const HDEV_OBJ *obj, u8 cli_idx) { send_band_entry(obj, BAND_CTRL_TYPE_REPEATER, cli_idx); }

void RcUpdateWmmEntry(HDEV_OBJ *obj, u8 wmm_idx)
{
    obj->WmmIdx = wmm_idx;
    send_band_entry(obj, BAND_CTRL_TYPE_WMM, wmm_idx);
}
