#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"

#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev_band_ctrl.h"
#include "ql_wifi/hw_ctrl/resources/hdev_find.h"
#include "ql_wifi/hw_ctrl/resources/mlme_edca.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

Status WcInit(HDEV_CFG *cfg)
{
    if (os_alloc_mem(cfg->pAd, &cfg->pWmmSet, sizeof(EDCA_SET) * WcGetWmmNum(cfg)) != STATUS_OK)
        return STATUS_FAIL;
    WcReset(cfg);
    return STATUS_OK;
}

void WcExit(HDEV_CFG *cfg)
{
    os_free_mem(cfg->pWmmSet);
    cfg->pWmmSet = nullptr;
}

static void clear_edca_set(EDCA_SET *set, u8 idx)
{
    os_zero_mem(set, sizeof *set);
    set->WmmSet = idx;
}

void WcReset(HDEV_CFG *cfg)
{
    for (u8 idx = 0; idx < WcGetWmmNum(cfg); idx++)
        clear_edca_set(&cfg->pWmmSet[idx], idx);
}

u8 WcGetWmmNum(const HDEV_CFG *cfg) { return cfg->pAd->chipCap.wmm_set_num; }

EDCA_SET *WcGetWmmByIdx(HDEV_CFG *cfg, u8 idx) { return idx < WcGetWmmNum(cfg) ? &cfg->pWmmSet[idx] : nullptr; }

static EDCA_SET *edca_set_of(const HDEV_OBJ *obj) // null: the interface uses no WMM set
{
    return obj->bWmmAcquired ? WcGetWmmByIdx(obj->pHdev->pHdevCfg, obj->WmmIdx) : nullptr;
}

static bool are_edca_sets_equal(const EDCA_SET &a, const EDCA_SET &b)
{
    return a.bValid && b.bValid && a.BandIdx == b.BandIdx && os_equal_mem(a.Aifsn, b.Aifsn, sizeof a.Aifsn) &&
           os_equal_mem(a.Txop, b.Txop, sizeof a.Txop) && os_equal_mem(a.Cwmax, b.Cwmax, sizeof a.Cwmax) &&
           os_equal_mem(a.Cwmin, b.Cwmin, sizeof a.Cwmin);
}

template <class Matches>
static EDCA_SET *find_edca_set(HDEV_CFG *cfg, Matches matches)
{
    for (EDCA_SET &set : std::span(cfg->pWmmSet, WcGetWmmNum(cfg)))
        if (matches(set))
            return &set;
    return nullptr;
}

static EDCA_SET *edca_set_of_band(HDEV_CFG *cfg, u32 band)
{
    return find_edca_set(cfg, [band](const EDCA_SET &set) { return set.bValid && set.BandIdx == band; });
}

// Returns an unused WMM set, or null. Keeps the last unused set for the other band if that band has no set yet.
static EDCA_SET *find_free_edca_set_for_band(HDEV_CFG *cfg, u32 band)
{
    const auto is_free = [](const EDCA_SET &set) { return !set.bValid; };
    const bool is_last = std::ranges::count_if(std::span(cfg->pWmmSet, WcGetWmmNum(cfg)), is_free) == 1;
    if (is_last && cfg->BandNum == HDEV_BAND_NUM && edca_set_of_band(cfg, band) && !edca_set_of_band(cfg, !band))
        return nullptr;
    return find_edca_set(cfg, is_free);
}

static void assign_edca_set(EDCA_SET *set, HDEV_OBJ *obj)
{
    set->RfCnt++;
    obj->WmmIdx = set->WmmSet;
    obj->bWmmAcquired = TRUE;
}

static void fill_edca_set(EDCA_SET *set, const EDCA_SET &params)
{
    set->bValid = TRUE;
    set->BandIdx = params.BandIdx;
    os_move_mem(set->Aifsn, params.Aifsn, sizeof set->Aifsn);
    os_move_mem(set->Cwmin, params.Cwmin, sizeof set->Cwmin);
    os_move_mem(set->Cwmax, params.Cwmax, sizeof set->Cwmax);
    os_move_mem(set->Txop, params.Txop, sizeof set->Txop);
}

void WcAcquiredEdca(HDEV_OBJ *obj, EDCA_SET *configured)
{
    if (!obj) {
        LOG(LOG_ANY, LOG_INFO, "%s(): Can't find HdevObj", __func__);
        return;
    }
    if (configured->bValid != TRUE)
        (obj->Type == WDEV_TYPE_AP ? set_default_ap_edca_param : set_default_sta_edca_param)(configured);
    configured->BandIdx = u8(obj->pHdev->HdevIdx);

    if (const EDCA_SET *held = edca_set_of(obj)) {
        if (are_edca_sets_equal(*held, *configured))
            return;
        WcReleaseEdca(obj);
    }

    HDEV_CFG *cfg = obj->pHdev->pHdevCfg;
    if (EDCA_SET *equal =
            find_edca_set(cfg, [&](const EDCA_SET &set) { return are_edca_sets_equal(set, *configured); })) {
        assign_edca_set(equal, obj);
        LOG(LOG_ANY, LOG_INFO, "WMM already created, assign  WmmIdx:%d to  ObjIdx: %d", obj->WmmIdx, obj->ObjIdx);
    } else if (EDCA_SET *unused = find_free_edca_set_for_band(cfg, configured->BandIdx)) {
        fill_edca_set(unused, *configured);
        assign_edca_set(unused, obj);
        configured->WmmSet = unused->WmmSet;
        LOG(LOG_HW, LOG_INFO, "Create a new WmmIdx:%d to ObjIdx: %d", obj->WmmIdx, obj->ObjIdx);
    } else if (EDCA_SET *on_band = edca_set_of_band(cfg, configured->BandIdx)) {
        assign_edca_set(on_band, obj);
        configured->WmmSet = on_band->WmmSet;
        LOG(LOG_HW, LOG_INFO, "assign a old WmmIdx:%d to ObjIdx: %d, but not apply new parameter", obj->WmmIdx,
            obj->ObjIdx);
    } else {
        LOG(LOG_HW, LOG_INFO, "Allocate WmmSet to ObjIdx:%d  fail since Wmm is full and no WmmSet can match band",
            obj->ObjIdx);
    }
}

void WcSetEdca(HDEV_OBJ *obj)
{
    const EDCA_SET *set = edca_set_of(obj);
    if (!set)
        return;
    AsicSetEdcaParm(obj->pHdev->pHdevCfg->pAd, set, wdev_of(obj));
    RcUpdateWmmEntry(obj, set->WmmSet);
}

void WcReleaseEdca(HDEV_OBJ *obj)
{
    EDCA_SET *set = obj ? edca_set_of(obj) : nullptr;
    if (!set) {
        LOG(LOG_ANY, LOG_INFO, "%s(): Can't find HdevObj or Edca not required", __func__);
        return;
    }
    // The interface's set is released before the firmware command, because the command sleeps and other threads may run
    // meanwhile.
    obj->WmmIdx = 0;
    obj->bWmmAcquired = FALSE;
    if (!set->bValid) {
        LOG(LOG_ANY, LOG_INFO, "%s(): Can't find Edca for Hdev: %d, Obj: %d", __func__, obj->pHdev->HdevIdx,
            obj->ObjIdx);
        return;
    }
    if (--set->RfCnt == 0) {
        clear_edca_set(set, set->WmmSet);
        const EDCA_SET none{.WmmSet = set->WmmSet};
        AsicSetEdcaParm(obj->pHdev->pHdevCfg->pAd, &none, wdev_of(obj));
    }
    LOG(LOG_ANY, LOG_INFO, "Release a WMM for ObjIdx: %d", obj->ObjIdx);
}

void WcShowEdca(HDEV_CFG *cfg)
{
    for (const EDCA_SET &set : std::span(cfg->pWmmSet, WcGetWmmNum(cfg))) {
        if (!set.bValid)
            continue;
        LOG(LOG_ANY, LOG_OFF, "\tEdcaIdx: %d,BandIdx: %d, RfCnt: %d", set.WmmSet, set.BandIdx, set.RfCnt);
        LOG(LOG_ANY, LOG_OFF, "\tAifs: %d/%d/%d/%d", set.Aifsn[0], set.Aifsn[1], set.Aifsn[2], set.Aifsn[3]);
        LOG(LOG_ANY, LOG_OFF, "\tTxop: %d/%d/%d/%d", set.Txop[0], set.Txop[1], set.Txop[2], set.Txop[3]);
        LOG(LOG_ANY, LOG_OFF, "\tCwmin: %d/%d/%d/%d", set.Cwmin[0], set.Cwmin[1], set.Cwmin[2], set.Cwmin[3]);
        LOG(LOG_ANY, LOG_OFF, "\tCwmax: %d/%d/%d/%d", set.Cwmax[0], set.Cwmax[1], set.Cwmax[2], set.Cwmax[3]);
    }
}

// --- functions for a WDEV ----------------------------------------------------------------------------------------
void HcAcquiredEdca(VSMP_ADAPTER *, WDEV *wdev, EDCA_SET *configured)
{
    if (wdev->pHObj)
        WcAcquiredEdca(wdev->pHObj, configured);
    else
        LOG(LOG_ANY, LOG_OFF, "\t%s(): can't find pHdev for wdev=%d ", __func__, wdev->wdev_idx);
}

void HcSetEdca(WDEV *wdev)
{
    if (wdev->pHObj)
        WcSetEdca(wdev->pHObj);
    else
        LOG(LOG_ANY, LOG_OFF, "\t%s(): can't find pHdev for wdev=%d ", __func__, wdev->wdev_idx);
}

void HcReleaseEdca(VSMP_ADAPTER *, WDEV *wdev)
{
    if (wdev->pHObj)
        WcReleaseEdca(wdev->pHObj);
    else
        LOG(LOG_ANY, LOG_OFF, "\t%s(): can't find pHObj for wdev=%d ", __func__, wdev->wdev_idx);
}

EDCA_SET *HcGetEdca(VSMP_ADAPTER *, const WDEV *wdev) { return wdev->pHObj ? edca_set_of(wdev->pHObj) : nullptr; }
