#include "ql_wifi/embedded/common/profile/cmm_profile.h"

#include "ql_wifi/embedded/common/interfaces/dev_names.h"
#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/profile/profile_apcli.h"
#include "ql_wifi/embedded/common/profile/profile_file.h"
#include "ql_wifi/embedded/common/profile/profile_igmp.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/embedded/common/profile/profile_vow.h"
#include "ql_wifi/embedded/security/sec_profile.h"

#include <algorithm>

static constexpr const char *kPaths[] = {
    // One path for each card; further cards use the last path.
    "/etc/wireless/VS5460/VS5460.dat",
    "/etc/wireless/oVex/oVex_ap.dat",
    "/etc/wireless/WIFI3/VS5470AP.dat",
    "/etc/wireless/VS5460AP/VS5460AP.dat",
};

static Status read_single_profile(VSMP_ADAPTER *pAd, char *text)
{
    const char *path = kPaths[std::min<u32>(get_dev_config_idx(pAd), std::size(kPaths) - 1)];
    if (const Status status = read_profile(path, text); status != STATUS_OK)
        return status == PROFILE_MISSING ? STATUS_FAIL : status;
    // Without the marker all keys are ignored, and the network would start without encryption.
    if (text[0] && !has_default_marker(text)) {
        LOG(LOG_CFG, LOG_ERROR, "\"%s\" lacks the line \"Default\" in front of its keys\n", path);
        return STATUS_FAIL;
    }
    pAd->ProfileSource[0] = {.path = path, .first_bss = 0, .bss_num = MAX_MBSSID_NUM};
    return STATUS_OK;
}

Status VSMPReadParametersHook(VSMP_ADAPTER *pAd)
{
    os_zero_mem(pAd->ProfileSource, sizeof pAd->ProfileSource);
    const SecretText text(pAd, PROFILE_TEXT_SIZE);
    if (!text)
        return STATUS_FAIL;

    const int merged = multi_profile_check(pAd, text);
    if (merged == PROFILE_FAILED || (merged == PROFILE_NOT_MERGED && read_single_profile(pAd, text) != STATUS_OK))
        return STATUS_FAIL;
    return VSMPSetProfileParameters(pAd, text);
}

// The order of these steps matters. For example, settings of a band depend on DBDC_MODE, settings of client links
// depend on those of the BSSs, and the repeater switches zero-wait DFS off.
Status VSMPSetProfileParameters(VSMP_ADAPTER *pAd, const char *text)
{
    const SecretText value(pAd, PROFILE_VALUE_SIZE);
    if (!value)
        return STATUS_FAIL;

    const PROFILE profile{.pAd = pAd, .value = value, .text = text};
    load_bss_and_radio_settings(profile);
    load_ap_settings(profile);
    ReadSecurityParameterFromFile(pAd, value, text);
    load_access_lists(profile);
    vsmp_read_apcli_parms_from_file(pAd, value, text);
    vsmp_read_igmp_snoop_from_file(pAd, value, text);
    load_repeater_ht_and_vht_settings(profile);
    load_wsc_and_mcast_settings(profile);
    vsmp_read_vow_parms_from_file(pAd, value, text);
    vsmp_read_red_parms_from_file(pAd, value, text);
    vsmp_read_cp_parms_from_file(pAd, value, text);
    load_tx_queue_length(profile);
    return STATUS_OK;
}
