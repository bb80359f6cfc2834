#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

int RadarChannelCheck(VSMP_ADAPTER *pAd, u8 channel)
{
    const bool shares_160m = channel >= 36 && channel <= 48; // with channels that need it
    if (shares_160m && decide_phy_bw_by_channel(pAd, channel) == BW_160)
        return TRUE;
    const CHANNEL_ENTRY *entry = find_channel(pAd, channel);
    return entry && entry->DfsReq ? TRUE : FALSE;
}

void RadarStateCheck(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    DOT11_H &state = pAd->Dot11_H;
    if (wdev->csa_count) // its move is being announced
        return;
    const bool possible = HcIsRfSupport(pAd, RF_CAP_5G) && pAd->CommonCfg.IEEE80211H && DfsRadarChannelCheck(pAd);
    const bool checked_aside =
        pAd->DfsParameter.DfsZeroWaitSupport == 1 && pAd->BgndScanCtrl.ZeroWaitState != ZERO_WAIT_CAC_TIMEOUT;
    if (!possible || checked_aside) {
        LOG(LOG_SEC, LOG_OFF, "[%s]Set into RD_NORMAL_MODE\n", __func__);
        state.RDMode = RD_NORMAL_MODE;
        return;
    }
    LOG(LOG_SEC, LOG_OFF, "[%s]Set into RD_SILENCE_MODE! \n", __func__);
    state.RDMode = RD_SILENCE_MODE;
    state.RDCount = 0;
    state.SecondsCount = 0;
}
