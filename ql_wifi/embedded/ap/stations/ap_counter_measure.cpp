#include "ql_wifi/embedded/ap/stations/ap_counter_measure.h"

#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

static constexpr u32 MIC_FAILURE_WINDOW_MS = 60000;

static void disconnect_all_stations(VSMP_ADAPTER *pAd)
{
    each_station(pAd, [pAd](MAC_TABLE_ENTRY &station) { MlmeDeAuthAction(pAd, &station, REASON_MIC_FAILURE, FALSE); });
}

void HandleCounterMeasure(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry)
{
    if (!pEntry || pEntry->EntryType != ENTRY_TYPE_STA_CLIENT)
        return;
    const SEC_HANDSHAKE &handshake = pEntry->SecConfig.Handshake;
    if (handshake.WpaState < WPA_STATE_PTK_DONE || handshake.GroupKeyState != 1)
        return;
    LOG(LOG_SEC, LOG_TRACE, "HandleCounterMeasure ===> \n");
    AP_CFG &cfg = pAd->ApCfg;
    pEntry->MicFailFlag = TRUE;

    if (cfg.CMTimerRunning == 1) {
        LOG(LOG_SEC, LOG_ERROR, "Receive CM Attack Twice within 60 seconds ====>>> \n");
        WDEV &wdev = cfg.MBSSID[pEntry->func_tb_idx].wdev;
        GenRandom(pAd, wdev.bssid, wdev.SecConfig.Handshake.GNonce);
        VSMPCancelTimer(&cfg.CMTimer, nullptr);
        cfg.CMTimerRunning = FALSE;
        cfg.CmAssocBlocked = TRUE; // set before the stations are disconnected, because they try to join again at once
        disconnect_all_stations(pAd);
    }
    VSMPModTimer(&cfg.CMTimer, MIC_FAILURE_WINDOW_MS);
    cfg.PrevMicFailTime = cfg.MicFailTime;
    cfg.CMTimerRunning = TRUE;
    cfg.MicFailTime = (cfg.MicFailTime & ~u64(0xFFFFFFFF)) | VSMP_GetCurrentSystemTime(nullptr);
}

void CMTimerExec(void *, void *context, void *, void *)
{
    auto *pAd = static_cast<VSMP_ADAPTER *>(context);
    pAd->ApCfg.CmAssocBlocked = FALSE;
    u32 failed = 0;
    for (MAC_TABLE_ENTRY &entry : pAd->MacTab.Content) {
        failed += entry.MicFailFlag;
        entry.MicFailFlag = FALSE;
    }
    if (failed > 1)
        LOG(LOG_SEC, LOG_ERROR, "Find more than one entry which generated MIC Fail ..  \n");
    pAd->ApCfg.CMTimerRunning = FALSE;
    LOG(LOG_SEC, LOG_ERROR, "Counter measure timer expired, resume connection access.\n");
}
