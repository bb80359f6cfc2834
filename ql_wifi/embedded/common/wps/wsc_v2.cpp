#include "ql_wifi/embedded/common/wps/wsc_v2.h"

#include "ql_wifi/embedded/ap/stations/ap_acl.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

// --- lock against PIN guessing ---------------------------------------------------------------------------------------
bool WscCheckPinAttackCount(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    constexpr u32 minute = 60000, longest = ~0u / minute;
    constexpr u8 for_good = 10;
    if (is_link(*wsc))
        return true;
    if (wsc->PinAttackCount < 0xFF)
        wsc->PinAttackCount++;
    if (wsc->PinAttackCount < wsc->MaxPinAttack)
        return true;

    wsc->bSetupLock = TRUE;
    if (wsc->WscSetupLockTimerRunning)
        VSMPCancelTimer(&wsc->WscSetupLockTimer, nullptr);
    wsc->WscSetupLockTimerRunning = wsc->PinAttackCount < for_good;
    if (wsc->WscSetupLockTimerRunning)
        VSMPSetTimer(&wsc->WscSetupLockTimer, std::min(wsc->SetupLockTime, longest) * minute);
    WscUpdateBeacon(pAd, wsc);
    return false;
}

void WscSetupLockTimeout(VSMP_ADAPTER *pAd, u32 apidx)
{
    WSC_CTRL &wsc = pAd->ApCfg.MBSSID[apidx].WscControl;
    wsc.bSetupLock = wsc.WscSetupLockTimerRunning = FALSE;
    WscUpdateBeacon(pAd, &wsc);
    LOG(LOG_CFG, LOG_TRACE, "WscSetupLockTimeout!\n");
}

// --- access control list ---------------------------------------------------------------------------------------------
u32 WscAddEntryToAclList(VSMP_ADAPTER *pAd, u32 apidx, const u8 *mac)
{
    constexpr u32 MOST = MAX_NUM_OF_ACL_LIST - 1; // WPS leaves the last place for a station that the user adds
    ACCESS_CONTROL_LIST &list = pAd->ApCfg.MBSSID[apidx].AccessControlList;
    if (list.Policy != ACL_POLICY_ONLY_LISTED || is_on_access_list(list, mac))
        return 0;
    if (list.Num >= MOST) {
        LOG(LOG_CFG, LOG_ERROR, "The AccessControlList is full, and no more entry can join the list!\n");
        return 0;
    }
    os_move_mem(list.Entry[list.Num].Addr, mac, ADDR_LEN);
    return ++list.Num;
}

// --- WPS on and off --------------------------------------------------------------------------------------------------
void WscOnOff(VSMP_ADAPTER *pAd, u32 apidx, u8 off)
{
    WSC_CTRL &wsc = pAd->ApCfg.MBSSID[apidx].WscControl;
    wsc.bWpsEnable = !off;
    if (off) {
        wsc.WscIEBeacon.ValueLen = wsc.WscIEProbeResp.ValueLen = 0;
        abort_wps_exchange(pAd, &wsc);
        wsc.WscConfMode = 0;
        LOG(LOG_CFG, LOG_TRACE, "WscOnOff - OFF.\n");
    } else if (wsc.WscConfMode) {
        WscUpdateBeacon(pAd, &wsc);
        LOG(LOG_CFG, LOG_TRACE, "WscOnOff - ON.\n");
    }
    LOG(LOG_CFG, LOG_TRACE, "WscOnOff - bWpsEnable = %d\n", wsc.bWpsEnable);
}
