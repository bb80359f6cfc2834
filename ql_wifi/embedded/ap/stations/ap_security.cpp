#include "ql_wifi/embedded/ap/stations/ap_security.h"

#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

// --- what a BSS starts with -----------------------------------------------------------------------------------------
static void APPMFInit(const WDEV *wdev, SEC_CONFIG &sec)
{
    PMF_CONFIG &pmf = sec.PmfCfg;
    const bool possible =
        sec.AuthMode & AKM_KIND_RSN && sec.PairwiseCipher & CIPHER_CCMP128 && sec.GroupCipher & CIPHER_CCMP128;
    const bool wanted = possible && pmf.Desired_MFPC;
    if (pmf.Desired_MFPC && !possible)
        LOG(LOG_SEC, LOG_ERROR, "[PMF]%s:: Security is not WPA2/WPA2PSK AES\n", __func__);
    pmf.MFPC = wanted;
    pmf.MFPR = wanted ? pmf.Desired_MFPR : u8(FALSE);
    pmf.PMFSHA256 = wanted && (pmf.Desired_PMFSHA256 || pmf.Desired_MFPR);
    LOG(LOG_SEC, LOG_ERROR, "[PMF]%s:: apidx=%d, MFPC=%d, MFPR=%d, SHA256=%d\n", __func__, wdev->func_idx, pmf.MFPC,
        pmf.MFPR, pmf.PMFSHA256);
}

int APSecInit(VSMP_ADAPTER *, WDEV *wdev)
{
    SEC_CONFIG &sec = wdev->SecConfig;
    if (sec.AuthMode == 0)
        sec.AuthMode = AKM_OPEN;
    if (sec.PairwiseCipher == 0)
        sec.PairwiseCipher = CIPHER_NONE;

    const bool is_wpa = sec.AuthMode & AKM_KIND_WPA;
    if (sec.AuthMode & (AKM_OPEN | AKM_SHARED) && sec.PairwiseCipher & CIPHER_WEP) {
        sec.GroupCipher = sec.PairwiseCipher;
        sec.GroupKeyId = sec.DefaultKeyId;
    } else if (is_wpa && sec.PairwiseCipher & CIPHER_TKIP) {
        sec.GroupCipher |= CIPHER_TKIP; // that all can read
    } else {
        sec.GroupCipher = sec.PairwiseCipher;
    }
    if (is_wpa)
        sec.GroupKeyId = 1;
    APPMFInit(wdev, sec);
    WPAMakeRSNIE(wdev->wdev_type, &sec);
    return TRUE;
}

// --- its group frames -----------------------------------------------------------------------------------------------
static bool has_secured_station(VSMP_ADAPTER *pAd, const WDEV *wdev, const MAC_TABLE_ENTRY *but)
{
    for (u32 wcid = 1; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (&entry != but && entry.EntryType == ENTRY_TYPE_STA_CLIENT && entry.wdev == wdev && entry.Sst == SST_ASSOC &&
            pAd->MacTab.tr_entry[wcid].PortSecured == PORT_SECURED)
            return true;
    }
    return false;
}

void CheckBMCPortSecured(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u8 secured)
{
    WDEV *wdev = entry->wdev;
    if (!wdev || wdev->wdev_type != WDEV_TYPE_AP || wdev->tr_tb_idx >= MAX_LEN_OF_TR_TABLE)
        return;
    const u8 port = secured || has_secured_station(pAd, wdev, entry) ? PORT_SECURED : PORT_NOT_SECURED;
    if (port == wdev->PortSecured)
        return;
    const u8 wcid = wdev->tr_tb_idx;
    pAd->MacTab.tr_entry[wcid].PortSecured = wdev->PortSecured = port;
    LOG(LOG_SEC, LOG_TRACE, "%s: bss_index = %d, wcid = %d, PortSecured = %d\n", __func__, wdev->func_idx, wcid, port);
}
