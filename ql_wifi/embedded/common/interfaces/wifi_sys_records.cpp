#include "ql_wifi/embedded/common/interfaces/wifi_sys_records.h"

#include "ql_wifi/embedded/common/interfaces/bss_record.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

template <class Record>
static void copy_record_without_list_link(const Record &record, Record *snapshot)
{
    *snapshot = record;
    snapshot->list = {};
}

// Adds a record to its list. False: the record is already in the list.
template <class Record>
static bool add_record_to_list(ListLink *head, u32 *count, Record *record)
{
    if (is_on_list(&record->list))
        return false;
    list_append(head, &record->list);
    ++*count;
    return true;
}

template <class Record>
static void unlink_and_clear_record(u32 *count, Record *record)
{
    if (is_on_list(&record->list)) {
        list_del(&record->list);
        --*count;
    }
    os_zero_mem(record, sizeof *record);
}

// --- all records -------------------------------------------------------------------------------------------------
static void init_record_lists(WIFISYS_INFO *info)
{
    list_init(&info->DevInfoHead);
    list_init(&info->BssInfoHead);
    list_init(&info->StaRecHead);
    info->DevInfoNum = info->BssInfoNum = info->StaRecNum = 0;
}

void WifiSysInfoInit(VSMP_ADAPTER *pAd)
{
    init_record_lists(&pAd->WifiSysInfo);
    WifiSysInfoReset(pAd, &pAd->WifiSysInfo);
}

// Clears all records. Finds them through the tables of interfaces and stations, because the links of the record lists
// may already have been cleared.
void WifiSysInfoReset(VSMP_ADAPTER *pAd, WIFISYS_INFO *info)
{
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev)
            continue;
        if (is_on_list(&wdev->bss_info_argument.list))
            BssInfoArgumentUnLink(pAd, wdev);
        os_zero_mem(&wdev->bss_info_argument, sizeof wdev->bss_info_argument);
        os_zero_mem(&wdev->DevInfo, sizeof wdev->DevInfo);
        wdev->bss_ready = FALSE;
        if (wdev->wpf_op)
            wlan_operate_set_state(wdev, WLAN_OPER_STATE_CLOSE);
    }
    for (TR_ENTRY &entry : pAd->MacTab.tr_entry)
        os_zero_mem(&entry.StaRec, sizeof entry.StaRec);

    BhLock guard{info->lock};
    init_record_lists(info);
    os_zero_mem(info->PeerRemovals, sizeof info->PeerRemovals);
    info->PeerRemovalNum = 0;
}

// --- own addresses -----------------------------------------------------------------------------------------------
void WifiSysUpdateDevInfo(VSMP_ADAPTER *pAd, WDEV *wdev, u8 active, WIFISYS_DEV_INFO *snapshot)
{
    WIFISYS_INFO &info = pAd->WifiSysInfo;
    WIFISYS_DEV_INFO &dev = wdev->DevInfo;
    dev.OwnMacIdx = wdev->OmacIdx;
    os_move_mem(dev.OwnMacAddr, wdev->if_addr, ADDR_LEN);
    dev.BandIdx = HcGetBandByWdev(wdev);
    dev.Active = active;
    dev.EnableFeature = DEVINFO_ACTIVE_FEATURE;
    dev.Acked = FALSE;
    copy_record_without_list_link(dev, snapshot);

    {
        BhLock guard{info.lock};
        if (!active)
            unlink_and_clear_record(&info.DevInfoNum, &dev);
        else if (add_record_to_list(&info.DevInfoHead, &info.DevInfoNum, &dev))
            dev.pWdev = wdev;
        else
            LOG(LOG_OS, LOG_TRACE, "%s(): DevInfo %d already exist", "WifiSysAddDevInfo", dev.OwnMacIdx);
    }
    LOG(LOG_OS, LOG_TRACE, "%s(): Active=%d,OwnMacIdx=%d,EnableFeature=%d,BandIdx=%d", __func__, snapshot->Active,
        snapshot->OwnMacIdx, snapshot->EnableFeature, snapshot->BandIdx);
}

// --- BSSs --------------------------------------------------------------------------------------------------------
void WifiSysUpdateBssInfo(VSMP_ADAPTER *pAd, WDEV *wdev, BSS_INFO_ARGUMENT *snapshot)
{
    WIFISYS_INFO &info = pAd->WifiSysInfo;
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    copy_record_without_list_link(bss, snapshot);
    if (bss.State < BSS_INFO_STATE_ACTIVE) {
        BssInfoArgumentUnLink(pAd, wdev);
        BhLock guard{info.lock};
        unlink_and_clear_record(&info.BssInfoNum, &bss);
        bss.BssIndex = snapshot->BssIndex; // the BSS gets this index again when it restarts
        return;
    }
    BhLock guard{info.lock};
    if (add_record_to_list(&info.BssInfoHead, &info.BssInfoNum, &bss))
        bss.pWdev = wdev;
    else
        LOG(LOG_OS, LOG_TRACE, "%s(): BssInfo %d already exist", "WifiSysAddBssInfo", bss.BssIndex);
}

static BSS_INFO_ARGUMENT *find_bss_record(WIFISYS_INFO *info, const char *caller, u8 bss_idx)
{
    for (BSS_INFO_ARGUMENT &bss : ListEach<&BSS_INFO_ARGUMENT::list>(&info->BssInfoHead))
        if (bss.BssIndex == bss_idx)
            return &bss;
    LOG(LOG_OS, LOG_TRACE, "%s(): BssInfoIdx %d not found!!!", caller, bss_idx);
    return nullptr;
}

u32 WifiSysGetBssInfoState(VSMP_ADAPTER *pAd, u8 bss_idx)
{
    BhLock guard{pAd->WifiSysInfo.lock};
    const BSS_INFO_ARGUMENT *bss = find_bss_record(&pAd->WifiSysInfo, __func__, bss_idx);
    if (!bss)
        return BSS_INFO_STATE_NONE;
    LOG(LOG_OS, LOG_TRACE, "%s(): BssInfoIdx %d found, current state = %d", __func__, bss_idx, bss->State);
    return bss->State;
}

void WifiSysUpdateBssInfoState(VSMP_ADAPTER *pAd, u8 bss_idx, u32 state)
{
    BhLock guard{pAd->WifiSysInfo.lock};
    BSS_INFO_ARGUMENT *bss = find_bss_record(&pAd->WifiSysInfo, __func__, bss_idx);
    if (!bss)
        return;
    bss->State = state;
    LOG(LOG_OS, LOG_TRACE, "%s(): BssInfoIdx %d found, update state to %d", __func__, bss_idx, state);
}

// --- stations ----------------------------------------------------------------------------------------------------
void WifiSysAddStaRec(VSMP_ADAPTER *pAd, TR_ENTRY *owner, const WIFISYS_STA_REC &values)
{
    WIFISYS_INFO &info = pAd->WifiSysInfo;
    WIFISYS_STA_REC &sta = owner->StaRec;
    BhLock guard{info.lock};
    sta.BssIndex = values.BssIndex;
    sta.WlanIdx = values.WlanIdx;
    sta.ConnectionType = values.ConnectionType;
    sta.ConnectionState = values.ConnectionState;
    sta.EnableFeature = values.EnableFeature;
    sta.IsNewSta = values.IsNewSta;
    if (add_record_to_list(&info.StaRecHead, &info.StaRecNum, &sta))
        sta.pOwner = owner;
    else
        LOG(LOG_OS, LOG_TRACE, "%s(): STARec %d already exist", __func__, sta.WlanIdx);
}

void WifiSysDelStaRec(VSMP_ADAPTER *pAd, TR_ENTRY *owner)
{
    WIFISYS_INFO &info = pAd->WifiSysInfo;
    BhLock guard{info.lock};
    if (is_on_list(&owner->StaRec.list))
        unlink_and_clear_record(&info.StaRecNum, &owner->StaRec);
    else
        LOG(LOG_OS, LOG_TRACE, "%s(): STARec %d Type = %d has been deleted", __func__, owner->wcid, owner->EntryType);
}

void WifiSysUpdateStaRec(VSMP_ADAPTER *pAd, TR_ENTRY *owner, const WIFISYS_STA_REC &values)
{
    if (values.ConnectionState != STA_REC_STATE_DISCONNECT)
        WifiSysAddStaRec(pAd, owner, values);
    else
        WifiSysDelStaRec(pAd, owner);
}
