#include "ql_wifi/hw_ctrl/resources/wdev_list.h"

#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/rx_tracking.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <cstring>

// --- list of interfaces ----------------------------------------------------------------------------------------
static u32 find_wdev_slot(const VSMP_ADAPTER *pAd, const WDEV *held)
{
    u32 slot = 0;
    while (slot < WDEV_NUM_MAX && pAd->wdev_list[slot] != held)
        slot++;
    return slot;
}

int vsmp_wdev_idx_reg(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!wdev)
        return -1;

    BhLock guard{pAd->WdevListLock};
    u32 slot = find_wdev_slot(pAd, wdev);
    if (slot < WDEV_NUM_MAX) {
        LOG(LOG_OS, LOG_WARN, "wdev(type:%d) already registered and idx(%d) %smatch", wdev->wdev_type, wdev->wdev_idx,
            s32(slot) == wdev->wdev_idx ? "" : "mis");
    } else {
        slot = find_wdev_slot(pAd, nullptr);
        if (slot < WDEV_NUM_MAX) {
            pAd->wdev_list[slot] = wdev;
            RxTrackingInit(wdev);
            LOG(LOG_OS, LOG_ERROR, "%s::Assign wdev_idx=%d with OmacIdx = %d", __func__, slot, wdev->OmacIdx);
        }
    }

    wdev->wdev_idx = s8(slot);
    if (slot == WDEV_NUM_MAX)
        return -1;
    LOG(LOG_OS, LOG_ERROR, "Assign wdev_idx=%d", slot);
    return int(slot);
}

void vsmp_wdev_idx_unreg(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BhLock guard{pAd->WdevListLock};
    const u32 slot = wdev ? find_wdev_slot(pAd, wdev) : WDEV_NUM_MAX;
    if (slot < WDEV_NUM_MAX) {
        pAd->wdev_list[slot] = nullptr;
        LOG(LOG_OS, LOG_WARN, "unregister wdev(type:%d, idx:%d) from wdev_list", wdev->wdev_type, wdev->wdev_idx);
        wdev->wdev_idx = WDEV_NUM_MAX;
        return;
    }

    if (wdev)
        LOG(LOG_OS, LOG_ERROR, "Cannot found wdev(%p, type:%d, idx:%d) in wdev_list", wdev, wdev->wdev_type,
            wdev->wdev_idx);
    LOG(LOG_OS, LOG_ERROR, "Dump wdev_list:");
    for (u32 idx = 0; idx < WDEV_NUM_MAX; idx++)
        LOG(LOG_OS, LOG_ERROR, "Idx %d: 0x%p", idx, pAd->wdev_list[idx]);
}

// --- finding an interface --------------------------------------------------------------------------------------
template <class Matches>
static WDEV *search_wdev(VSMP_ADAPTER *pAd, const char *caller, u32 level, Matches matches)
{
    BhLock guard{pAd->WdevListLock};
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && matches(wdev))
            return wdev;
    LOG(LOG_OS, level, "%s: can not find registered wdev", caller);
    return nullptr;
}

static bool same_addr(const u8 *a, const u8 *b) { return std::memcmp(a, b, ADDR_LEN) == 0; }

WDEV *WdevSearchByAddress(VSMP_ADAPTER *pAd, const u8 *addr)
{
    return search_wdev(pAd, __func__, LOG_INFO, [addr](const WDEV *wdev) { return same_addr(wdev->if_addr, addr); });
}

WDEV *WdevSearchByBssid(VSMP_ADAPTER *pAd, const u8 *bssid)
{
    return search_wdev(pAd, __func__, LOG_INFO, [bssid](const WDEV *wdev) { return same_addr(wdev->bssid, bssid); });
}

WDEV *WdevSearchByOmacIdx(VSMP_ADAPTER *pAd, u8 omac_idx)
{
    // An interface that is down keeps its OmacIdx, which may belong to another interface by now.
    return search_wdev(pAd, __func__, LOG_ERROR,
                       [omac_idx](const WDEV *wdev) { return wdev->pHObj && wdev->OmacIdx == omac_idx; });
}

WDEV *WdevSearchByWcid(VSMP_ADAPTER *pAd, u8 wcid)
{
    if (wcid < MAX_LEN_OF_TR_TABLE)
        return pAd->MacTab.tr_entry[wcid].wdev;
    LOG(LOG_OS, LOG_ERROR, "%s: can not a valid wdev by wcid (%u)", __func__, wcid);
    return nullptr;
}

WDEV *get_wdev_by_idx(VSMP_ADAPTER *pAd, u32 idx)
{
    if (idx >= APCLI_IDX_BASE && idx < APCLI_IDX_BASE + MAX_APCLI_NUM)
        return &pAd->ApCfg.ApCliTab[idx - APCLI_IDX_BASE].wdev;
    if (idx < pAd->ApCfg.BssidNum && idx < pAd->chipCap.bcn_slot_num && idx < MAX_MBSSID_NUM)
        return &pAd->ApCfg.MBSSID[idx].wdev;
    LOG(LOG_MGMT, LOG_ERROR, "get_wdev_by_idx: invalid idx(%d)", idx);
    return nullptr;
}

WDEV *get_wdev_by_ioctl_idx_and_iftype(VSMP_ADAPTER *pAd, u32 idx, u32 if_type)
{
    if (if_type == IOCTL_IF_TYPE_APCLI)
        idx += APCLI_IDX_BASE;
    else if (if_type != IOCTL_IF_TYPE_MAIN && if_type != IOCTL_IF_TYPE_MBSS)
        LOG(LOG_TX, LOG_ERROR, "%s: can not find ioctl_if_type(%d), if_idx(%d)", __func__, if_type, idx);
    return get_wdev_by_idx(pAd, idx);
}

NetDevice *get_netdev_from_bssid(VSMP_ADAPTER *pAd, u32 wdev_idx)
{
    const WDEV *wdev = wdev_at(pAd, wdev_idx);
    NetDevice *dev_p = wdev ? wdev->if_dev : nullptr;
    ASSERT_TEXT(dev_p, "(dev_p != NULL)");
    return dev_p;
}

const char *wdev_type2str(u32 wdev_type)
{
    constexpr const char *names[] = {"AP", "STA", "ADHOC", "WDS",      "MESH",
                                     "GO", "GC",  "APCLI", "REPEATER", "P2P_DEVICE"};
    for (u32 bit = 0; bit < std::size(names); bit++)
        if (wdev_type == 1u << bit)
            return names[bit];
    return "Unknown";
}

u8 decide_phy_bw_by_channel(VSMP_ADAPTER *pAd, u8 channel)
{
    const u8 rf = channel_2_rfic(channel);
    u8 widest = BW_20;
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || wlan_operate_get_state(wdev) != WLAN_OPER_STATE_OPEN || !(wmode_2_rfic(wdev->PhyMode) & rf))
            continue;
        const u8 bw = wlan_operate_get_bw(wdev);
        if (bw > widest)
            widest = bw;
    }
    return rf == RF_CAP_2G && widest != BW_20 ? u8(BW_40) : widest;
}
