#include "ql_wifi/embedded/ap/stations/ap_assoc_steps.h"

#include "ql_wifi/embedded/ap/stations/ap_sync.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

static constexpr u8 MODE_G_ONLY = WMODE_G; // a BSS requires 802.11g rates if PhyMode & ~WMODE_GN has this value

bool has_only_11b_rates(const ASSOC_REQ_INFO &info)
{
    for (u32 i = 0; i < info.SupportedRatesLen; i++) {
        const u8 rate = info.SupportedRates[i] & 0x7F;
        if (rate != 2 && rate != 4 && rate != 11 && rate != 22)
            return false;
    }
    return true;
}

bool has_ssid_of_bss(const AssocContext &context)
{
    return context.info.SsidLen == context.mbss->SsidLen &&
           os_equal_mem(context.info.Ssid, context.mbss->Ssid, context.info.SsidLen);
}

void update_station_wps_capability(AssocContext &context)
{
    const WSC_CTRL &wsc = context.mbss->WscControl;
    // Without WPS on this BSS, the station joins like any other.
    context.info.bWscCapable = context.info.bWscCapable && wsc.WscConfMode && is_wps_allowed(wsc);
    context.pEntry->WscCapable = context.info.bWscCapable;
    if (!context.info.RsnIeLen && context.wdev->SecConfig.AuthMode & AKM_KIND_WPA && wsc.WscConfMode &&
        is_wps_allowed(wsc))
        context.pEntry->WscCapable = context.info.bWscCapable = TRUE;
}

bool is_admitted_by_acl_or_wps(const AssocContext &context)
{
    const WSC_CTRL &wsc = context.mbss->WscControl;
    const bool joins_for_wps = context.pEntry->WscCapable && wsc.WscConfMode && wsc.bEnableWpsV2 && wsc.bWpsEnable &&
                               may_begin_wps_exchange(wsc, context.info.Addr2);
    return joins_for_wps || !context.refused_by_acl;
}

bool has_sufficient_rssi(const AssocContext &context, const MLME_QUEUE_ELEM *Elem)
{
    const s8 strongest = strongest_rssi(context.pAd, Elem), threshold = context.mbss->AssocReqRssiThres;
    LOG(LOG_SEC, LOG_INFO, "vn[%d] ASSOC_REQ Threshold = %d, PktMaxRssi=%d\n", context.wdev->func_idx, threshold,
        strongest);
    if (!threshold || strongest >= threshold)
        return true;
    LOG(LOG_SEC, LOG_TRACE, "Reject this ASSOC_REQ due to Weak Signal.\n");
    return false;
}

// --- rates, mode and security ------------------------------------------------------------------------------------
u8 highest_rate_index(const AssocContext &context)
{
    u8 highest = 0;
    for (u32 i = 0; i < context.info.SupportedRatesLen; i++)
        if ((context.info.SupportedRates[i] & 0x7F) > (highest & 0x7F))
            highest = context.info.SupportedRates[i];
    return index_of_supported_rate(highest);
}

static bool supports_required_phy_mode(const AssocContext &context)
{
    const u8 mode = context.wdev->PhyMode;
    const bool needs_g = (mode & ~WMODE_GN) == MODE_G_ONLY;
    const bool needs_ht = !(mode & (WMODE_A | WMODE_B | WMODE_G));
    const bool needs_vht =
        mode & WMODE_AC && is_5g_channel(context.wdev->channel) && context.pAd->CommonCfg.bNonVhtDisallow;
    if (needs_g && highest_rate_index(context) < 4)
        return false;
    return !(needs_ht && !context.info.HtCapLen) && !(needs_vht && !context.info.VhtCapLen);
}

static bool is_wps_enrollee(const AssocContext &context)
{
    return context.mbss->WscControl.WscConfMode && context.pEntry->WscCapable &&
           is_wps_allowed(context.mbss->WscControl);
}

// A station that joins for WPS may also send an RSN element. A valid element starts the handshake, and an invalid one
// is ignored. If the access control list refuses the station, the element is always ignored.
static u16 check_and_store_rsn_element(AssocContext &context)
{
    const bool is_wps_capable = context.pEntry->WscCapable;
    if (context.refused_by_acl)
        context.info.RsnIeLen = 0;
    if (is_wps_capable && !context.info.RsnIeLen)
        return STATUS_OK_TO_JOIN;
    const u16 status = u16(WPAValidateRSNIE(&context.wdev->SecConfig, &context.pEntry->SecConfig, context.info.RsnIe,
                                            context.info.RsnIeLen));
    if (status == STATUS_OK_TO_JOIN) {
        // With 802.1X, the station's EAP frames belong to its authentication, so WPS must not receive them.
        if (context.pEntry->SecConfig.AuthMode & AKM_KIND_8021X)
            context.pEntry->WscCapable = context.info.bWscCapable = FALSE;
        return status;
    }
    LOG(LOG_SEC, LOG_ERROR, "%s : invalid status code(%d) !!!\n", "APBuildAssociation", status);
    if (!is_wps_capable)
        return status;
    context.info.RsnIeLen = 0;
    return STATUS_OK_TO_JOIN;
}

static u16 check_and_store_security(AssocContext &context)
{
    SEC_CONFIG &sec = context.pEntry->SecConfig;
    const bool bss_is_wpa = context.wdev->SecConfig.AuthMode & AKM_KIND_WPA;
    if (bss_is_wpa && !context.info.RsnIeLen && !is_wps_enrollee(context)) {
        LOG(LOG_SEC, LOG_TRACE, "ASSOC - WSC_STATE_MACHINE is OFF.<WscConfMode = %d, apidx =%d>\n",
            context.mbss->WscControl.WscConfMode, context.wdev->func_idx);
        return STATUS_NO_SECURITY_ELEMENT;
    }
    if (const u16 status = check_and_store_rsn_element(context))
        return status;
    // A station that joins a WPA network for WPS is stored as open, without a cipher. Otherwise, it could open its port
    // by a handshake without the passphrase, because its entry has no PMK yet. In a WEP network, the station keeps the
    // network's cipher, since it may have the key.
    if (!sec.AuthMode || (bss_is_wpa && context.pEntry->WscCapable && !context.info.RsnIeLen)) {
        sec.AuthMode = AKM_OPEN;
        sec.PairwiseCipher = sec.GroupCipher = CIPHER_NONE;
    }
    LOG(LOG_SEC, LOG_TRACE, "%s : (AID#%d AKM=0x%x, PairwiseCipher=0x%x)\n", "APBuildAssociation", context.pEntry->Aid,
        sec.AuthMode, sec.PairwiseCipher);
    return STATUS_OK_TO_JOIN;
}

u16 check_assoc_and_store_security(AssocContext &context)
{
    if (!supports_required_phy_mode(context))
        return STATUS_RATES;
    if ((context.pEntry->Sst != SST_AUTH && context.pEntry->Sst != SST_ASSOC) || !context.pEntry->Aid)
        return STATUS_NO_ROOM;
    return check_and_store_security(context);
}
