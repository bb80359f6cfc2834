#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"

static constexpr u8 ALL_CHAINS = 15;

void VSMPSuspendMsduTransmission(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    LOG(LOG_MGMT, LOG_TRACE, "SCANNING, suspend MSDU transmission ...\n");
    pAd->AgcBeforeScan = 0;
    bbp_get_agc(pAd, &pAd->AgcBeforeScan, 0);
    VSMPSetAGCInitValue(pAd, BW_20);
    flags_set(&wdev->ForbidTx, FORBID_TX_SUSPENDED);
}

// Restores the receiver's gain from before the scan, and lets the interface send data again.
void VSMPResumeMsduTransmission(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    constexpr u8 usual_agc = 0x38;
    LOG(LOG_MGMT, LOG_TRACE, "SCAN done, resume MSDU transmission ...\n");
    if (pAd->AgcBeforeScan == 0) {
        pAd->AgcBeforeScan = usual_agc;
        LOG(LOG_MGMT, LOG_TRACE, "VSMPResumeMsduTransmission, R66CurrentValue=0...\n");
    }
    bbp_set_agc(pAd, u8(pAd->AgcBeforeScan), ALL_CHAINS);
    flags_clear(&wdev->ForbidTx, FORBID_TX_SUSPENDED);
    dequeue_all_tx_queues(pAd);
}
