#include "ql_wifi/embedded/ap/ap.h"

#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/start_stop/bringup.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/access/radio_power.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/records/adapter.h"

// The main BSS alone, on the channel that it is configured for.
int vsmp_ap_init(VSMP_ADAPTER *pAd)
{
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
    HcSetPhyMode(pAd, wdev->PhyMode);
    WifiSysOpen(pAd, wdev);
    BuildChannelList(pAd);
    VSMPUpdateRateInfo(wdev->PhyMode, wdev);
    SetCommonHtVht(pAd, wdev);
    MlmeUpdateTxRatesWdev(pAd, FALSE, wdev);
    MlmeUpdateHtTxRates(pAd, 0);
    HW_SET_DEL_ASIC_WCID(pAd, WCID_NONE);
    WifiSysApLinkUp(pAd, wdev);
    AsicBBPAdjust(pAd, wdev->channel);
    AsicSwitchChannel(pAd, wdev->channel, FALSE);
    QLRadioOn(pAd, wdev);
    VSMPEnableRxTx(pAd);
    return 0;
}

void APShutdown(VSMP_ADAPTER *pAd)
{
    MacTableReset(pAd);
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || wdev->wdev_type != WDEV_TYPE_AP)
            continue;
        WifiSysApLinkDown(pAd, wdev);
        WifiSysClose(pAd, wdev);
    }
}

int APStartUpForMbss(VSMP_ADAPTER *pAd, MBSS_ENTRY *mbss)
{
    WifiSysApLinkUp(pAd, &mbss->wdev);
    return 0;
}
void APStartUpByRf(VSMP_ADAPTER *, u8) {}
void APStopByRf(VSMP_ADAPTER *, u8) {}
