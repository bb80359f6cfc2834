#include "ql_wifi/embedded/ap/stations/ap_acl.h"

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/mgmt/disconnect_station.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

static constexpr u32 DISASSOC_DELAY_US = 5000; // time to send the frame before the station's entry is deleted

bool is_on_access_list(const ACCESS_CONTROL_LIST &list, const u8 *addr)
{
    for (u32 i = 0; i < list.Num && i < MAX_NUM_OF_ACL_LIST; i++)
        if (os_equal_mem(list.Entry[i].Addr, addr, ADDR_LEN))
            return true;
    return false;
}

bool ApCheckAccessControlList(VSMP_ADAPTER *pAd, const u8 *addr, u8 bss_idx)
{
    if (bss_idx >= MAX_MBSSID_NUM)
        return false;
    const ACCESS_CONTROL_LIST &list = pAd->ApCfg.MBSSID[bss_idx].AccessControlList;
    if (list.Policy == ACL_POLICY_OFF || is_on_access_list(list, addr) == (list.Policy == ACL_POLICY_ONLY_LISTED))
        return true;
    LOG(LOG_SEC, LOG_TRACE, "%pM failed in ACL checking\n", addr);
    return false;
}

void ApUpdateAccessControlList(VSMP_ADAPTER *pAd, u8 bss_idx)
{
    ASSERT_TEXT(bss_idx < MAX_MBSSID_NUM, "Apidx < MAX_MBSSID_NUM(pAd)");
    if (bss_idx >= MAX_MBSSID_NUM)
        return;
    LOG(LOG_SEC, LOG_TRACE, "ApUpdateAccessControlList : Apidx = %d\n", bss_idx);
    const ACCESS_CONTROL_LIST &list = pAd->ApCfg.MBSSID[bss_idx].AccessControlList;
    if (list.Policy == ACL_POLICY_OFF)
        return;

    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++) {
        MAC_TABLE_ENTRY *pEntry = &pAd->MacTab.Content[wcid];
        if (pEntry->EntryType != ENTRY_TYPE_STA_CLIENT || pEntry->func_tb_idx != bss_idx)
            continue;
        const bool listed = is_on_access_list(list, pEntry->Addr);
        if (listed && list.Policy == ACL_POLICY_ALL_BUT_LISTED)
            LOG(LOG_SEC, LOG_TRACE, "STA on negative ACL. remove it...\n");
        else if (!listed && list.Policy == ACL_POLICY_ONLY_LISTED)
            LOG(LOG_SEC, LOG_TRACE, "STA not on positive ACL. remove it...\n");
        else
            continue;
        LOG(LOG_SEC, LOG_TRACE, "Apidx = %d\n", bss_idx);
        LOG(LOG_SEC, LOG_TRACE, "pAd->ApCfg.MBSSID[%d].AccessControlList.Policy = %ld\n", bss_idx, list.Policy);

        const u8 *addr = pEntry->Addr;
        if (pEntry->Sst != SST_ASSOC) {
            MacTableDeleteEntry(pAd, u8(wcid), addr);
            continue;
        }
        LOG(LOG_SEC, LOG_ERROR, "ASSOC - Send DISASSOC  Reason = %d frame  TO %x %x %x %x %x %x \n",
            REASON_NOT_ADMITTED, addr[0], addr[1], addr[2], addr[3], addr[4], addr[5]);
        disconnect_and_delete_station(pAd, pEntry, FrameKind::Disassoc, REASON_NOT_ADMITTED, [](Status) {
            VsmpusecDelay(DISASSOC_DELAY_US);
            return true;
        });
    }
}
