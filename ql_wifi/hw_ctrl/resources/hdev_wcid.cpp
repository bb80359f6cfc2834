#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

static constexpr u32 LOG_SUB_REPEATER = 2;
static constexpr u32 MCAST_WAIT_TICKS = 3000;

void WtcInit(HDEV_CFG *cfg) { os_zero_mem(&cfg->WcidCtrl, sizeof cfg->WcidCtrl); }
void WtcExit(HDEV_CFG *cfg) { WtcInit(cfg); }

void WtcReset(HDEV_CFG *cfg)
{
    BhLock guard{cfg->WcidCtrl.lock};
    os_zero_mem(cfg->WcidCtrl.Entry, sizeof cfg->WcidCtrl.Entry);
}

void WtcSetMaxStaNum(HDEV_CFG *cfg, u8 bss_num, u8 wds_num)
{
    WTC_CTRL &ctrl = cfg->WcidCtrl;
    const u8 rept_num = cfg->pAd->chipCap.max_rept_num;
    ctrl.MinMcastWcid = u8(WTC_ENTRY_NUM - bss_num - wds_num - MAX_APCLI_NUM);
    ctrl.MaxUcastEntryNum = ctrl.MinMcastWcid;
    const u8 sta_num = u8(ctrl.MinMcastWcid - (wds_num + MAX_APCLI_NUM) - rept_num);
    LOG(LOG_ANY, LOG_OFF, "%s: MaxStaNum:%d, BssidNum:%d, WdsNum:%d, ApcliNum:%d, MaxNumChipRept:%d, MinMcastWcid:%d",
        __func__, sta_num, bss_num, wds_num, MAX_APCLI_NUM, rept_num, ctrl.MinMcastWcid);
}

u8 WtcGetMaxStaNum(const HDEV_CFG *cfg)
{
    const u8 max = cfg->WcidCtrl.MaxUcastEntryNum;
    if (max <= WTC_ENTRY_NUM)
        return max;
    LOG(LOG_ANY, LOG_ERROR, "%s: MaxUcastEntryNum=%d >= MAX_LEN_OF_MAC_TABLE(%d)", __func__, max, WTC_ENTRY_NUM);
    return HDEV_DEFAULT_MAX_STA_NUM;
}

// --- assignment by the driver ------------------------------------------------------------------------------------
static bool take_wcid_if_free(WTC_CTRL &ctrl, u32 wcid, const HDEV_OBJ *obj)
{
    WTC_ENTRY &entry = ctrl.Entry[wcid];
    if (entry.State != WTC_STATE_FREE)
        return false;
    entry = {.State = WTC_STATE_SW, .LinkToOmacIdx = obj->OmacIdx, .LinkToWdevType = obj->Type, .Wcid = u8(wcid)};
    return true;
}

static u8 log_no_band_for_wcid(const char *caller)
{
    LOG(LOG_ANY, LOG_ERROR, "%s: unexpected NULL please check!!", caller);
    dump_stack();
    return WCID_NONE;
}

u8 WtcAcquireUcastWcid(HDEV_CFG *cfg, const HDEV_OBJ *obj)
{
    if (!obj)
        return log_no_band_for_wcid(__func__);
    WTC_CTRL &ctrl = cfg->WcidCtrl;
    BhLock guard{ctrl.lock};
    for (u32 wcid = 1; wcid < ctrl.MaxUcastEntryNum && wcid < WTC_ENTRY_NUM; wcid++)
        if (take_wcid_if_free(ctrl, wcid, obj))
            return u8(wcid);
    return WCID_NONE;
}

// Reserves the highest free WCID for a group key. WCID_NONE: none is free.
static u8 take_group_wcid(WTC_CTRL &ctrl, const HDEV_OBJ *obj)
{
    for (u32 wcid = WTC_ENTRY_NUM; wcid-- > ctrl.MinMcastWcid;) {
        if (!take_wcid_if_free(ctrl, wcid, obj))
            continue;
        LOG(LOG_ANY, LOG_ERROR,
            "%s: Found a non-occupied wtbl_idx:%d for WDEV_TYPE:%d\n LinkToOmacIdx = %x, LinkToWdevType = %d",
            "wtc_acquire_groupkey_wcid", wcid, obj->Type, obj->OmacIdx, obj->Type);
        return u8(wcid);
    }
    return WCID_NONE;
}

// Reserves a WCID for a group key. If none is free, increases McastWaiting, and the caller waits for the next WCID that
// the chip releases. Callers of both bands may wait at the same time.
static u8 take_group_wcid_or_add_waiter(WTC_CTRL &ctrl, const HDEV_OBJ *obj)
{
    BhLock guard{ctrl.lock};
    const u8 wcid = take_group_wcid(ctrl, obj);
    if (wcid == WCID_NONE && ctrl.McastWaiting++ == 0)
        completion_init(ctrl.McastWaitDone);
    return wcid;
}

u8 WtcAcquireGroupKeyWcid(HDEV_CFG *cfg, const HDEV_OBJ *obj)
{
    if (!obj)
        return log_no_band_for_wcid(__func__);
    WTC_CTRL &ctrl = cfg->WcidCtrl;
    const u8 wcid = take_group_wcid_or_add_waiter(ctrl, obj);
    if (wcid != WCID_NONE)
        return wcid;
    LOG(LOG_ANY, LOG_ERROR, "%s: no available wtbl_idx for WDEV_TYPE:%d", __func__, obj->Type);
    if (!wait_for_completion_timeout(ctrl.McastWaitDone, MCAST_WAIT_TICKS))
        LOG_SUB(LOG_CLIENT, LOG_SUB_REPEATER, LOG_ERROR, "(%s) mcast wait can't done.", "wtc_mcast_wait_complete");
    BhLock guard{ctrl.lock};
    ctrl.McastWaiting--;
    return take_group_wcid(ctrl, obj);
}

static u8 release_wcid(HDEV_CFG *cfg, const char *caller, u8 wcid)
{
    if (wcid >= WTC_ENTRY_NUM) {
        LOG(LOG_ANY, LOG_ERROR, "%s: idx:%d > MAX_LEN_OF_MAC_TABLE", caller, wcid);
        return wcid;
    }
    BhLock guard{cfg->WcidCtrl.lock};
    WTC_ENTRY &entry = cfg->WcidCtrl.Entry[wcid];
    switch (entry.State) {
    case WTC_STATE_FREE:
        LOG(LOG_ANY, LOG_ERROR, "%s: try to release non-occupied idx:%d, something wrong?", caller, wcid);
        return wcid;
    case WTC_STATE_SW:
        entry = {};
        break;
    default:
        entry.State = WTC_STATE_RELEASE_PENDING;
    }
    return WCID_NONE;
}

u8 WtcReleaseUcastWcid(HDEV_CFG *cfg, u8 wcid) { return release_wcid(cfg, __func__, wcid); }
u8 WtcReleaseGroupKeyWcid(HDEV_CFG *cfg, u8 wcid) { return release_wcid(cfg, __func__, wcid); }

// --- use by the chip ---------------------------------------------------------------------------------------------
void WtcHwAcquireWcid(HDEV_CFG *cfg, u8 wcid)
{
    if (wcid >= WTC_ENTRY_NUM)
        return;
    BhLock guard{cfg->WcidCtrl.lock};
    WTC_ENTRY &entry = cfg->WcidCtrl.Entry[wcid];
    if (entry.State == WTC_STATE_SW || entry.State == WTC_STATE_HW)
        entry.State = WTC_STATE_HW;
    else
        LOG(LOG_ANY, LOG_ERROR, "%s: try to acquire non-occupied idx:%d, something wrong?", __func__, wcid);
}

void WtcHwReleaseWcid(HDEV_CFG *cfg, u8 wcid)
{
    if (wcid >= WTC_ENTRY_NUM)
        return;
    WTC_CTRL &ctrl = cfg->WcidCtrl;
    BhLock guard{ctrl.lock};
    WTC_ENTRY &entry = ctrl.Entry[wcid];
    switch (entry.State) {
    case WTC_STATE_RELEASE_PENDING:
        entry = {};
        if (wcid >= ctrl.MinMcastWcid && ctrl.McastWaiting)
            complete(ctrl.McastWaitDone);
        break;
    case WTC_STATE_HW:
        entry.State = WTC_STATE_SW; // the chip has released the entry, but the driver still uses it
        break;
    default:
        LOG(LOG_ANY, LOG_ERROR, "%s: try to release non hw occupied idx:%d, something wrong?", __func__, wcid);
    }
}

void WtcRecDump(HDEV_CFG *cfg)
{
    LOG(LOG_ANY, LOG_OFF, "\tWtblRecDump, Max Ucast is %d", cfg->WcidCtrl.MaxUcastEntryNum);
    for (u32 idx = 0; idx < WTC_ENTRY_NUM; idx++) {
        const WTC_ENTRY &entry = cfg->WcidCtrl.Entry[idx];
        if (entry.State != WTC_STATE_FREE)
            LOG(LOG_ANY, LOG_OFF, "\tIdx:%d,State:%d,Omac:%d,Type:%d,Wcid:%d", idx, entry.State, entry.LinkToOmacIdx,
                entry.LinkToWdevType, entry.Wcid);
    }
}

// --- functions for a WDEV ----------------------------------------------------------------------------------------
void HcSetMaxStaNum(VSMP_ADAPTER *pAd) { WtcSetMaxStaNum(pAd->pHdevCfg, pAd->ApCfg.BssidNum, 0); }
u8 HcGetMaxStaNum(VSMP_ADAPTER *pAd) { return WtcGetMaxStaNum(pAd->pHdevCfg); }

u8 HcAcquireUcastWcid(VSMP_ADAPTER *pAd, WDEV *wdev) { return WtcAcquireUcastWcid(pAd->pHdevCfg, wdev->pHObj); }
u8 HcReleaseUcastWcid(VSMP_ADAPTER *pAd, WDEV *, u8 wcid) { return WtcReleaseUcastWcid(pAd->pHdevCfg, wcid); }

u8 HcAcquireGroupKeyWcid(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    return wdev->tr_tb_idx = WtcAcquireGroupKeyWcid(pAd->pHdevCfg, wdev->pHObj);
}

u8 HcReleaseGroupKeyWcid(VSMP_ADAPTER *pAd, WDEV *wdev, u8 wcid)
{
    return wdev->tr_tb_idx = WtcReleaseGroupKeyWcid(pAd->pHdevCfg, wcid);
}

void HcHwAcquireWcid(VSMP_ADAPTER *pAd, u8 wcid) { WtcHwAcquireWcid(pAd->pHdevCfg, wcid); }
void HcHwReleaseWcid(VSMP_ADAPTER *pAd, u8 wcid) { WtcHwReleaseWcid(pAd->pHdevCfg, wcid); }

u8 HcGetWcidLinkType(VSMP_ADAPTER *pAd, u8 wcid)
{
    return wcid < WTC_ENTRY_NUM ? pAd->pHdevCfg->WcidCtrl.Entry[wcid].LinkToWdevType : 0;
}

void HcWtblRecDump(VSMP_ADAPTER *pAd) { WtcRecDump(pAd->pHdevCfg); }
