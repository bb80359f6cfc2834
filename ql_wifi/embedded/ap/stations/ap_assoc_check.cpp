#include "ql_wifi/embedded/ap/stations/ap_assoc_steps.h"

#include "ql_wifi/embedded/ap/stations/ap_sync.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

static constexpr u8 MODE_G_ONLY = WMODE_G; // PhyMode of a BSS that requires 802.11g rates, without the WMODE_GN bit

bool has_only_11b_rates(const ASSOC_REQ_INFO &info)
{
    for (u32 i = 0; i < info.SupportedRatesLen; i++) {
        const u8 rate = info.SupportedRates[i] & 0x7F;
        if (rate != 2 && rate != 4 && rate != 11 && rate != 22)
            return false;
    }
    return true;
}

bool has_ssid_of_bss(const AssocContext &j)
{
    return j.info.SsidLen == j.mbss->SsidLen && os_equal_mem(j.info.Ssid, j.mbss->Ssid, j.info.SsidLen);
}

void update_station_wps_capability(AssocContext &j)
{
    const WSC_CTRL &wsc = j.mbss->WscControl;
    // Without WPS on this BSS, the station joins like any other.
    j.info.bWscCapable = j.info.bWscCapable && wsc.WscConfMode && is_wps_allowed(wsc);
    j.pEntry->WscCapable = j.info.bWscCapable;
    if (!j.info.RsnIeLen && j.wdev->SecConfig.AuthMode & AKM_KIND_WPA && wsc.WscConfMode && is_wps_allowed(wsc))
        j.pEntry->WscCapable = j.info.bWscCapable = TRUE;
}

bool is_admitted_by_acl_or_wps(const AssocContext &j)
{
    const WSC_CTRL &wsc = j.mbss->WscControl;
    const bool joins_for_wps = j.pEntry->WscCapable && wsc.WscConfMode && wsc.bEnableWpsV2 && wsc.bWpsEnable &&
                               may_begin_wps_exchange(wsc, j.info.Addr2);
    return joins_for_wps || !j.refused_by_acl;
}

bool has_sufficient_rssi(const AssocContext &j, const MLME_QUEUE_ELEM *Elem)
{
    const s8 strongest = strongest_rssi(j.pAd, Elem), threshold = j.mbss->AssocReqRssiThres;
    LOG(LOG_SEC, LOG_INFO, "vn[%d] ASSOC_REQ Threshold = %d, PktMaxRssi=%d\n", j.wdev->func_idx, threshold, strongest);
    if (!threshold || strongest >= threshold)
        return true;
    LOG(LOG_SEC, LOG_TRACE, "Reject this ASSOC_REQ due to Weak Signal.\n");
    return false;
}

// --- rates, mode and security ------------------------------------------------------------------------------------
u8 highest_rate_index(const AssocContext &j)
{
    u8 highest = 0;
    for (u32 i = 0; i < j.info.SupportedRatesLen; i++)
        if ((j.info.SupportedRates[i] & 0x7F) > (highest & 0x7F))
            highest = j.info.SupportedRates[i];
    return index_of_supported_rate(highest);
}

static bool supports_required_phy_mode(const AssocContext &j)
{
    const u8 mode = j.wdev->PhyMode;
    const bool needs_g = (mode & ~WMODE_GN) == MODE_G_ONLY;
    const bool needs_ht = !(mode & (WMODE_A | WMODE_B | WMODE_G));
    const bool needs_vht = mode & WMODE_AC && is_5g_channel(j.wdev->channel) && j.pAd->CommonCfg.bNonVhtDisallow;
    if (needs_g && highest_rate_index(j) < 4)
        return false;
    return !(needs_ht && !j.info.HtCapLen) && !(needs_vht && !j.info.VhtCapLen);
}

static bool is_wps_enrollee(const AssocContext &j)
{
    return j.mbss->WscControl.WscConfMode && j.pEntry->WscCapable && is_wps_allowed(j.mbss->WscControl);
}

// A station that joins for WPS may also send an RSN element. A valid element starts the handshake, and an invalid one
// is ignored. If the access control list refuses the station, the element is always ignored.
static u16 check_and_store_rsn_element(AssocContext &j)
{
    const bool is_wps_capable = j.pEntry->WscCapable;
    if (j.refused_by_acl)
        j.info.RsnIeLen = 0;
    if (is_wps_capable && !j.info.RsnIeLen)
        return STATUS_OK_TO_JOIN;
    const u16 status = u16(WPAValidateRSNIE(&j.wdev->SecConfig, &j.pEntry->SecConfig, j.info.RsnIe, j.info.RsnIeLen));
    if (status == STATUS_OK_TO_JOIN) {
        // The station's EAP frames then belong to its 802.1X authentication, so WPS must not receive them.
        if (j.pEntry->SecConfig.AuthMode & AKM_KIND_8021X)
            j.pEntry->WscCapable = j.info.bWscCapable = FALSE;
        return status;
    }
    LOG(LOG_SEC, LOG_ERROR, "%s : invalid status code(%d) !!!\n", "APBuildAssociation", status);
    if (!is_wps_capable)
        return status;
    j.info.RsnIeLen = 0;
    return STATUS_OK_TO_JOIN;
}

static u16 check_and_store_security(AssocContext &j)
{
    SEC_CONFIG &sec = j.pEntry->SecConfig;
    const bool bss_is_wpa = j.wdev->SecConfig.AuthMode & AKM_KIND_WPA;
    if (bss_is_wpa && !j.info.RsnIeLen && !is_wps_enrollee(j)) {
        LOG(LOG_SEC, LOG_TRACE, "ASSOC - WSC_STATE_MACHINE is OFF.<WscConfMode = %d, apidx =%d>\n",
            j.mbss->WscControl.WscConfMode, j.wdev->func_idx);
        return STATUS_NO_SECURITY_ELEMENT;
    }
    if (const u16 status = check_and_store_rsn_element(j))
        return status;
    // A station that joins a WPA network for WPS is stored as open, without a cipher. Otherwise, it could open its port
    // by a handshake without the passphrase, because its entry has no PMK yet. In a WEP network, the station keeps the
    // network's cipher, since it may have the key.
    if (!sec.AuthMode || (bss_is_wpa && j.pEntry->WscCapable && !j.info.RsnIeLen)) {
        sec.AuthMode = AKM_OPEN;
        sec.PairwiseCipher = sec.GroupCipher = CIPHER_NONE;
    }
    LOG(LOG_SEC, LOG_TRACE, "%s : (AID#%d AKM=0x%x, PairwiseCipher=0x%x)\n", "APBuildAssociation", j.pEntry->Aid,
        sec.AuthMode, sec.PairwiseCipher);
    return STATUS_OK_TO_JOIN;
}

u16 check_assoc_and_store_security(AssocContext &j)
{
    if (!supports_required_phy_mode(j))
        return STATUS_RATES;
    if ((j.pEntry->Sst != SST_AUTH && j.pEntry->Sst != SST_ASSOC) || !j.pEntry->Aid)
        return STATUS_NO_ROOM;
    return check_and_store_security(j);
}
