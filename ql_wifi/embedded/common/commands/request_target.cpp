#include "ql_wifi/embedded/common/commands/request_target.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <cstring>

struct IOCTL_TARGET {
    u32 idx;
    SEC_CONFIG *sec; // security settings of the interface, or null
};

static bool find_bss_target(VSMP_ADAPTER *pAd, const IOCTL_TARGET_QUERY *query, IOCTL_TARGET *target)
{
    if (std::strcmp(VsmpOsGetNetDevName(query->if_dev), VsmpOsGetNetDevName(pAd->net_dev)) == 0)
        return true;

    for (u32 idx = 1; idx < pAd->ApCfg.BssidNum && idx < MAX_MBSSID_NUM; idx++) {
        if (pAd->ApCfg.MBSSID[idx].wdev.if_dev != query->net_dev)
            continue;
        if (idx >= pAd->chipCap.bcn_slot_num) {
            LOG(LOG_OS, LOG_ERROR, "%s> Error! apidx = %d > MAX_MBSSID_NUM!", "VSMP_AP_IoctlPrepare", idx);
            idx = 0;
        }
        *target = {idx, &pAd->ApCfg.MBSSID[idx].wdev.SecConfig};
        return true;
    }
    return false;
}

static bool find_link_target(VSMP_ADAPTER *pAd, const IOCTL_TARGET_QUERY *query, IOCTL_TARGET *target)
{
    for (u32 idx = 0; idx < MAX_APCLI_NUM; idx++) {
        WDEV &wdev = pAd->ApCfg.ApCliTab[idx].wdev;
        if (wdev.if_dev != query->net_dev)
            continue;
        *target = {idx, &wdev.SecConfig};
        return true;
    }
    return false;
}

int VSMP_AP_IoctlPrepare(VSMP_ADAPTER *pAd, IOCTL_TARGET_QUERY *query)
{
    // Refuses commands while the card is down, because their handlers would access memory that is already freed.
    if (query->pData && !flags_any(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED))
        return -T_ENETDOWN;

    OS_HANDLE *os = pAd->OS_Handle;
    IOCTL_TARGET target = {};
    // If the request is refused, pSecConfig stays null. The other fields of OS_HANDLE keep the interface of the
    // previous request.
    os->pSecConfig = nullptr;
    switch (query->priv_flags) {
    case IOCTL_IF_TYPE_MAIN:
        target.sec = &pAd->ApCfg.MBSSID[0].wdev.SecConfig;
        break;
    case IOCTL_IF_TYPE_MBSS:
        if (!find_bss_target(pAd, query, &target))
            return -T_ENETDOWN;
        break;
    case IOCTL_IF_TYPE_APCLI:
        if (!find_link_target(pAd, query, &target))
            return -T_ENETDOWN;
        break;
    default:
        return -T_EOPNOTSUPP;
    }

    os->ioctl_if_type = u16(query->priv_flags);
    os->ioctl_if = u8(target.idx);
    os->pSecConfig = target.sec;
    query->index = target.idx;
    return 0;
}

APCLI_ENTRY *link_of_request(VSMP_ADAPTER *pAd)
{
    const OS_HANDLE &os = *pAd->OS_Handle;
    const bool is_link = os.ioctl_if_type == IOCTL_IF_TYPE_APCLI && os.ioctl_if < MAX_APCLI_NUM;
    return is_link ? &pAd->ApCfg.ApCliTab[os.ioctl_if] : nullptr;
}

MBSS_ENTRY *bss_of_request(VSMP_ADAPTER *pAd)
{
    const OS_HANDLE &os = *pAd->OS_Handle;
    const bool is_bss = os.ioctl_if_type != IOCTL_IF_TYPE_APCLI && os.ioctl_if < MAX_MBSSID_NUM;
    return is_bss ? &pAd->ApCfg.MBSSID[os.ioctl_if] : nullptr;
}

MBSS_ENTRY *bss_with_index_of_request(VSMP_ADAPTER *pAd)
{
    const u32 idx = pAd->OS_Handle->ioctl_if;
    return idx < pAd->ApCfg.BssidNum ? &pAd->ApCfg.MBSSID[idx] : nullptr;
}

WDEV *wdev_of_request(VSMP_ADAPTER *pAd)
{
    if (APCLI_ENTRY *link = link_of_request(pAd))
        return &link->wdev;
    MBSS_ENTRY *bss = bss_of_request(pAd);
    return bss ? &bss->wdev : nullptr;
}

WSC_CTRL *wsc_of_request(VSMP_ADAPTER *pAd)
{
    if (APCLI_ENTRY *link = link_of_request(pAd))
        return &link->WscControl;
    MBSS_ENTRY *bss = bss_of_request(pAd);
    return bss ? &bss->WscControl : nullptr;
}
