#include "ql_wifi/embedded/common/profile/profile_apcli.h"

#include "ql_wifi/embedded/ap/client/ap_apcli_pmf.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <cstring>

template <auto Field, NumberFilter filter>
static s32 set_link_wsc_field(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return store_config_field(pAd->ApCfg.ApCliTab[idx].WscControl, Field, filter(parse_decimal(text)));
}

// --- the network that a link joins ---------------------------------------------------------------------------------
static s32 store_link_enabled(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return pAd->ApCfg.ApCliTab[idx].Enable = text[0] == '1';
}

static s32 set_link_ssid(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[idx];
    const std::size_t len = std::strlen(text);
    if (len > SSID_LEN_MAX) {
        link.WantedSsidLen = 0;
        return 0;
    }
    os_zero_mem(link.WantedSsid, sizeof link.WantedSsid);
    os_move_mem(link.WantedSsid, text, u32(len));
    link.WantedSsidLen = u8(len);
    link.bValid = FALSE;
    LOG(LOG_CFG, LOG_TRACE, "ApCliEntry[%d].CfgSsidLen=%d, CfgSsid=%s\n", idx, len, text);
    return s32(len);
}

static s32 set_link_wireless_mode(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return pAd->ApCfg.ApCliTab[idx].wdev.PhyMode = cfgmode_2_wmode(u8(parse_decimal(text)));
}

static s32 set_link_bssid(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[idx];
    trim_end(text);
    text = skip_blanks(text);
    if (std::strcmp(text, "00:00:00:00:00:00") != 0 && parse_mac(text, link.WantedBssid))
        link.bValid = FALSE;
    return 0;
}

static constexpr PROFILE_KEY kTargets[] = {
    {"ApCliEnable", TRIM, load_value_per_link, store_link_enabled, "ApCliEntry[%d].Enable=%d\n"},
    {"ApCliSsid", KEEP_SPACES, load_value_per_link, set_link_ssid},
    {"ApCliWirelessMode", KEEP_SPACES, load_value_per_link, set_link_wireless_mode, "ApCliEntry[%d].wdev.PhyMode=%d\n"},
};

// Gives each client link a wireless mode that a BSS of its band uses: if possible the link's own mode, or else the
// highest mode. The first link belongs to the band of the first BSS, the second link to the other band.
static void match_link_modes_to_bss(VSMP_ADAPTER *pAd)
{
    AP_CFG &ap = pAd->ApCfg;
    u8 band = ap.MBSSID[0].wdev.PhyMode & WMODE_2G ? WMODE_2G : WMODE_5G;
    for (u32 idx = 0; idx < MAX_APCLI_NUM; idx++) {
        u8 &mode = ap.ApCliTab[idx].wdev.PhyMode;
        u8 widest = 0;
        bool served = false;
        for (const MBSS_ENTRY &bss : bss_list(pAd)) {
            const u8 bss_mode = bss.wdev.PhyMode;
            if (!(bss_mode & band))
                continue;
            served |= bss_mode == mode;
            widest = std::max(widest, bss_mode);
        }
        if (!served)
            mode = widest;
        LOG(LOG_CFG, LOG_TRACE, "Sanity check in DBDC :ApCliEntry[%d].wdev.PhyMode=%d\n", idx, mode);
        band = band == WMODE_2G ? WMODE_5G : WMODE_2G;
    }
}

// --- transmit settings, WPS and U-APSD -----------------------------------------------------------------------------
static s32 set_link_tx_mode(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    trim_end(text);
    return pAd->ApCfg.ApCliTab[idx].DesiredTxSetting.FixedTxMode = VS_CfgSetFixedTxPhyMode(text) & 7;
}

static s32 set_link_mcs(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[idx];
    const u8 mcs = VS_CfgSetTxMCSProc(text, &link.wdev.bAutoTxRateSwitch);
    link.DesiredTxSetting.MCS = mcs & 0x7F;
    LOG(LOG_CFG, LOG_TRACE, "I/F(apcli%d) Tx MCS = %s(%d)\n", idx, mcs == MCS_AUTO ? "AUTO" : "", mcs);
    return mcs;
}

static s32 set_link_uapsd(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    pAd->ApCfg.ApCliUapsdSet = TRUE;
    return pAd->ApCfg.ApCliTab[idx].UapsdCapable = u8(parse_decimal(text));
}

static s32 set_link_count(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 num = u8(parse_decimal(text));
    if (num <= MAX_APCLI_NUM) {
        pAd->ApCfg.ApCliNum = num;
        LOG(LOG_CFG, LOG_TRACE, "I/F(apcli) ApCliNum=%d\n", num);
    }
    return num;
}

static s32 is_partial_scan_mode(s32 value) { return u8(value) == 1; }

static constexpr PROFILE_KEY kLinks[] = {
    {"ApCliBssid", TRIM, load_value_per_link, set_link_bssid},
    {"ApCliTxMode", TRIM, load_value_per_link, set_link_tx_mode, "I/F(apcli%d) Tx Mode = %d\n"},
    {"ApCliTxMcs", TRIM, load_value_per_link, set_link_mcs},
    {"ApCli_Wsc4digitPinCode", TRIM, load_value_per_link, set_link_wsc_field<&WSC_CTRL::Wsc4digitPinCode, is_nonzero>,
     "I/F(apcli%d) ApCli_Wsc4digitPinCode=%d\n"},
    {"ApCliWscScanMode", TRIM, load_value_per_link,
     set_link_wsc_field<&WSC_CTRL::WscApCliScanMode, is_partial_scan_mode>, "I/F(apcli%d) WscApCliScanMode=%d\n"},
    {"ApCliAPSDCapable", TRIM, load_value_per_link, set_link_uapsd, "ApCliAPSDCapable[%d]=%d\n", LOG_ERROR},
    {"ApCliNum", TRIM, load_single_value, set_link_count},
};

// --- protected management frames -------------------------------------------------------------------------------------
template <auto Handler>
static s32 run_link_command(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    // No lock is needed, because the network lock is already held while an interface opens.
    const ScopedRequestTarget link(pAd, IOCTL_IF_TYPE_APCLI, idx);
    return Handler(pAd, text);
}

static constexpr PROFILE_KEY kPmf[] = {
    {"ApCliPMFMFPC", TRIM, load_value_per_link, run_link_command<Set_ApCliPMFMFPC_Proc>},
    {"ApCliPMFMFPR", TRIM, load_value_per_link, run_link_command<Set_ApCliPMFMFPR_Proc>},
    {"ApCliPMFSHA256", TRIM, load_value_per_link, run_link_command<Set_ApCliPMFSHA256_Proc>},
};

void vsmp_read_apcli_parms_from_file(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    const PROFILE profile{.pAd = pAd, .value = value, .text = text};
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        PMF_CONFIG &pmf = link.wdev.SecConfig.PmfCfg;
        pmf.Desired_MFPC = pmf.Desired_MFPR = pmf.Desired_PMFSHA256 = FALSE;
    }
    load_profile_keys(profile, kTargets);
    match_link_modes_to_bss(pAd);
    load_profile_keys(profile, kLinks);
    pAd->ApCfg.ApCliNum = pAd->CommonCfg.dbdc_mode ? 2 : 1;
    load_profile_keys(profile, kPmf);
}
