#include "ql_wifi/embedded/common/profile/multi_profile.h"

#include "ql_wifi/embedded/common/interfaces/dev_names.h"
#include "ql_wifi/embedded/common/profile/profile_file.h"
#include "ql_wifi/embedded/common/profile/profile_merge.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

#include <cstring>

struct BAND_FILES { // profile files of one card
    const char *path_2g, *path_5g, *merged;
    // The device names of 2.4 GHz BSSs begin with this prefix. Its third letter also marks the 2.4 GHz client link.
    // With "vnx", the devices are "vnx0" and "apclix0".
    const char *prefix;
};
static constexpr BAND_FILES kFiles[] = {
    {"/etc/wireless/ql5290/ql5290.1.2G.dat", "/etc/wireless/ql5290/ql5290.1.5G.dat",
     "/etc/wireless/ql5290/.ql5290.1.dbdc.dat", "vnx"},
    {"/etc/wireless/ql5290/ql5290.2.2G.dat", "/etc/wireless/ql5290/ql5290.2.5G.dat",
     "/etc/wireless/ql5290/.ql5290.2.dbdc.dat", "vny"},
    {"/etc/wireless/ql5290/ql5290.3.2G.dat", "/etc/wireless/ql5290/ql5290.3.5G.dat",
     "/etc/wireless/ql5290/.ql5290.3.dbdc.dat", "vnz"},
};
static constexpr u32 NAME_SIZE = 32;

// --- merging -----------------------------------------------------------------------------------------------------
enum class Dbdc { Missing, Off, On };

static Dbdc read_dbdc_mode(const char *text)
{
    char value[25];
    if (!VSMPGetKeyParameter("DBDC_MODE", value, sizeof value, text, TRIM))
        return Dbdc::Missing;
    if (u8(os_str_tol(value, nullptr, 10)))
        return Dbdc::On;
    LOG(LOG_CFG, LOG_ERROR, "DBDC_MODE is not enable! Not need to merge.\n");
    return Dbdc::Off;
}

static bool is_merge_wanted(const char *text_5g, const char *text_2g)
{
    return read_dbdc_mode(text_5g) == Dbdc::On || read_dbdc_mode(text_2g) != Dbdc::Off;
}

// Reads the profile of one band. Returns 0, or the result with which multi_profile_check() ends at once:
// PROFILE_NOT_MERGED if the file is missing, PROFILE_FAILED if it can't be read.
static int read_band_profile(const char *path, char *text)
{
    if (!text)
        return PROFILE_FAILED;
    const Status status = read_profile(path, text);
    return status == STATUS_OK ? 0 : status == PROFILE_MISSING ? PROFILE_NOT_MERGED : PROFILE_FAILED;
}

static void store_merge_result(VSMP_ADAPTER *pAd, const BAND_FILES &files, const u8 (&num)[2])
{
    pAd->MultiProfile = {
        .enable = TRUE, .devname_en = TRUE, .pf1_num = num[0], .pf2_num = num[1], .total = u8(num[0] + num[1])};
    pAd->ProfileSource[0] = {.path = files.path_5g, .first_bss = 0, .bss_num = num[0]};
    pAd->ProfileSource[1] = {.path = files.path_2g, .first_bss = num[0], .bss_num = num[1]};
    LOG(LOG_CFG, LOG_OFF, "multi-profile merge success, en:%d,pf1_num:%d,pf2_num:%d,total:%d\n",
        pAd->MultiProfile.enable, pAd->MultiProfile.pf1_num, pAd->MultiProfile.pf2_num, pAd->MultiProfile.total);
    if (pAd->MultiProfile.total > MAX_MBSSID_NUM)
        LOG(LOG_CFG, LOG_ERROR, "A card has at most %d networks: the last ones of the 2.4 GHz profile are left out\n",
            MAX_MBSSID_NUM);
}

int multi_profile_check(VSMP_ADAPTER *pAd, char *text)
{
    multi_profile_exit(pAd); // clears the result of an earlier merge, which stays if the start of the card fails
    const u32 card = get_dev_config_idx(pAd);
    if (card >= std::size(kFiles))
        return PROFILE_NOT_MERGED;

    const BAND_FILES &files = kFiles[card];
    const SecretText text_5g(pAd, PROFILE_TEXT_SIZE);
    if (const int answer = read_band_profile(files.path_5g, text_5g))
        return answer;
    const SecretText text_2g(pAd, PROFILE_TEXT_SIZE);
    if (const int answer = read_band_profile(files.path_2g, text_2g))
        return answer;
    if (!is_merge_wanted(text_5g, text_2g))
        return PROFILE_NOT_MERGED;

    BAND_PROFILES bands = {.text = {text_5g, text_2g}};
    if (merge_profiles(pAd, &bands, text) != STATUS_OK) {
        LOG(LOG_CFG, LOG_ERROR, "%s(): the profiles of both bands do not merge\n", __func__);
        return PROFILE_FAILED;
    }
    store_merge_result(pAd, files, bands.bss_num);
    // The merged file only informs the administrator. The driver never reads it, so a failure is ignored.
    ignore_failure(write_profile(files.merged, text, true));
    return PROFILE_MERGED;
}

void multi_profile_exit(VSMP_ADAPTER *pAd) { os_zero_mem(&pAd->MultiProfile, sizeof pAd->MultiProfile); }

// --- queries -----------------------------------------------------------------------------------------------------
u8 is_multi_profile_enable(const VSMP_ADAPTER *pAd) { return pAd->MultiProfile.enable; }
u8 multi_profile_get_pf1_num(const VSMP_ADAPTER *pAd) { return pAd->MultiProfile.pf1_num; }
u8 multi_profile_get_pf2_num(const VSMP_ADAPTER *pAd) { return pAd->MultiProfile.pf2_num; }

// Returns the device name prefix of BSSs from the 2.4 GHz profile. Null: the card has no merged profile, so its devices
// have the usual names.
static const char *ifname_prefix_of_2g_profile(VSMP_ADAPTER *pAd)
{
    const MULTI_PROFILE_INFO &info = pAd->MultiProfile;
    const u32 card = info.enable && info.devname_en ? get_dev_config_idx(pAd) : u32(std::size(kFiles));
    return card < std::size(kFiles) ? kFiles[card].prefix : nullptr;
}

void multi_profile_devname_req(VSMP_ADAPTER *pAd, char *name, u8 *bss)
{
    const char *prefix = ifname_prefix_of_2g_profile(pAd);
    if (!prefix || *bss < pAd->MultiProfile.pf1_num)
        return;
    os_move_mem(name, prefix, u32(std::strlen(prefix)) + 1);
    *bss = u8(*bss - pAd->MultiProfile.pf1_num);
}

void multi_profile_apcli_devname_req(VSMP_ADAPTER *pAd, char *name, u32 link)
{
    const char *prefix = ifname_prefix_of_2g_profile(pAd);
    const std::size_t len = std::strlen(name);
    if (!prefix || link != 1 || len + 1 >= NAME_SIZE)
        return;
    name[len] = prefix[2];
    name[len + 1] = 0;
}

u8 vsmp_band_index_get_by_order(const VSMP_ADAPTER *pAd, u32 order)
{
    if (order > 1)
        return 0;
    return is_multi_profile_enable(pAd) ? u8(1 - order) : u8(order);
}

bool vsmp_band_wmode_match_by_order(const VSMP_ADAPTER *pAd, u8 wmode, u32 order)
{
    if (order > 1)
        return false;
    const bool is_5g = is_multi_profile_enable(pAd) ? order == 0 : order == 1;
    return wmode & (is_5g ? WMODE_5G : WMODE_2G);
}
