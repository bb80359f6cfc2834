/*
 * Gives the adapter its starting configuration: wpf_init runs first, then each BSS slot gets 2.4
 * GHz mode on channel 1, though one BSS is counted as in use.
 */
#include "ql_wifi/embedded/common/user_cfg.h"

#include "ql_wifi/hw_ctrl/wlan_config.h"
#include "ql_wifi/records/adapter.h"

void UserCfgInit(VSMP_ADAPTER *pAd)
{
    wpf_init(pAd);
    for (MBSS_ENTRY &mbss : pAd->ApCfg.MBSSID) {
        mbss.wdev.PhyMode = WMODE_2G;
        mbss.wdev.channel = 1;
    }
    pAd->ApCfg.BssidNum = 1;
    // NICReadEEPROMParameters writes 25 to the same field, so the later of the two calls decides.
    pAd->RfIcType = 1;
}
void UserCfgExit(VSMP_ADAPTER *) {}
void CfgInitHook(VSMP_ADAPTER *) {}
