// Applies the profile's keys for the repeater, the antenna, HT and VHT.
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/profile/cmm_profile.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include <algorithm>

static constexpr const char *kEnable[] = {"Disable", "Enable"};
static constexpr const char *kOn[] = {"OFF", "ON"};

// --- repeater and antenna ------------------------------------------------------------------------------------------
static s32 set_repeater_enabled(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 on = parse_decimal(text) != 0; // the chip gets this setting later, by enable_configured_repeater()
    if (on && !pAd->ApCfg.RepeaterEnable)
        RepeaterCtrlInit(pAd);
    else if (!on && pAd->ApCfg.RepeaterEnable)
        RepeaterCtrlExit(pAd);
    LOG(LOG_CFG, LOG_TRACE, "MACRepeaterEn=%d\n", on);
    if (on) {
        pAd->DfsParameter.DfsZeroWaitSupport = FALSE;
        LOG(LOG_CFG, LOG_OFF, "\33[31m%s:Disable DfsZeroWait\33[m\n", "VSMPSetProfileParameters");
    }
    return on;
}

Status enable_configured_repeater(VSMP_ADAPTER *pAd)
{
    return pAd->ApCfg.RepeaterEnable ? AsicSetReptFuncEnable(pAd, TRUE) : STATUS_OK;
}

static s32 set_spatial_extension_off(VSMP_ADAPTER *pAd, u32, char *text)
{
    pAd->CommonCfg.SpatialExtensionOff = parse_decimal(text) != 0;
    LOG(LOG_CFG, LOG_OFF, "%s(): SE_OFF=%d\n", "VSMPSetProfileParameters", pAd->CommonCfg.SpatialExtensionOff);
    return 0;
}

static s32 set_antenna_index(VSMP_ADAPTER *pAd, u32, char *text)
{
    const s32 index = parse_decimal(text);
    const bool known = (index >= 0 && index <= 23) || (index >= 26 && index <= 28);
    pAd->CommonCfg.AntennaIndex = known ? u8(index) : 0;
    LOG(LOG_CFG, LOG_OFF, "%s(): antenna_index=%d\n", "VSMPSetProfileParameters", pAd->CommonCfg.AntennaIndex);
    return 0;
}

static constexpr PROFILE_KEY kRepeater[] = {
    {"MACRepeaterEn", KEEP_SPACES, load_single_value, set_repeater_enabled},
    {"MACRepeaterOuiMode", KEEP_SPACES, load_single_value, set_ap_field<&AP_CFG::MACRepeaterOuiMode, one_two_or_zero>,
     "MACRepeaterOuiMode=%d\n"},
    {"SE_OFF", TRIM, load_single_value, set_spatial_extension_off},
    {"AntennaIndex", TRIM, load_single_value, set_antenna_index},
};

static constexpr const char *kGuard[] = {"GI_800", "GI_400"};
static constexpr BAND_KEY kHtBands[] = {
    {"HT_PROTECT", 3, low_byte, set_wlan_value<wlan_config_set_ht_protect_en>, "HT_PROTECT=%s\n", LOG_TRACE, kEnable},
    {"HT_GI", 3, low_byte, set_wlan_value<wlan_config_set_ht_gi>, "HT_GI = %s\n", LOG_TRACE, kGuard, is_one},
};

// --- block ack -------------------------------------------------------------------------------------------------------
static s32 disable_mimo_power_save(VSMP_ADAPTER *pAd, u32, char *text)
{
    constexpr u32 off = 3; // MIMO power save stays off, whatever the profile contains
    set_ba_cap(pAd, BA_CAP_MIMO_PS, off);
    return parse_decimal(text);
}

static s32 set_auto_ba(VSMP_ADAPTER *pAd, u32, char *text)
{
    const bool on = parse_decimal(text) != 0;
    set_auto_ba_enabled(pAd, on);
    return on;
}

static s32 set_amsdu(VSMP_ADAPTER *pAd, u32, char *text)
{
    const bool on = parse_decimal(text) != 0;
    set_ba_cap(pAd, BA_CAP_AMSDU_ENABLE, on);
    return on;
}

static s32 set_mpdu_density(VSMP_ADAPTER *pAd, u32, char *text)
{
    constexpr u32 usual = 4;
    const s32 density = parse_decimal(text);
    const bool known = density >= 0 && density <= 7;
    set_ba_cap(pAd, BA_CAP_MPDU_DENSITY, known ? u32(density) : usual);
    if (known)
        LOG(LOG_CFG, LOG_TRACE, "HT: MPDU Density = %d\n", density);
    else
        LOG(LOG_CFG, LOG_TRACE, "HT: MPDU Density = %d (Default)\n", usual);
    return 0;
}

static s32 set_ba_window(VSMP_ADAPTER *pAd, u32, char *text)
{
    constexpr u32 most = 64;
    const s32 wanted = parse_decimal(text);
    const u32 size =
        std::min<u32>(wanted >= 1 && wanted <= s32(most) ? u32(wanted) : most, pAd->chipCap.ht_ba_win_size_max);
    set_ba_cap_and_config(pAd, BA_CAP_RX_WINDOW, size);
    set_ba_cap_and_config(pAd, BA_CAP_TX_WINDOW, size);
    return s32(size);
}

static constexpr const char *kRdg[] = {"Disable", "Enable(+HTC)"};
static constexpr PROFILE_KEY kBlockAck[] = {
    {"HT_MIMOPSMode", TRIM, load_single_value, disable_mimo_power_save, "HT: MIMOPS Mode  = %d\n"},
    {"HT_BADecline", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::BADecline, is_nonzero>,
     "HT: BA Decline  = %s\n", LOG_TRACE, kEnable},
    {"HT_AutoBA", TRIM, load_single_value, set_auto_ba, "HT: Auto BA  = %s\n", LOG_TRACE, kEnable},
    {"HT_RDG", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::HtRdg, is_nonzero>, "HT: RDG = %s\n",
     LOG_TRACE, kRdg},
    {"HT_AMSDU", TRIM, load_single_value, set_amsdu, "HT: Tx A-MSDU = %s\n", LOG_TRACE, kEnable},
    {"HT_MpduDensity", TRIM, load_single_value, set_mpdu_density},
    {"HT_BAWinSize", TRIM, load_single_value, set_ba_window, "HT: BA Windw Size = %d\n"},
};

// --- HT settings of each BSS ----------------------------------------------------------------------------------------
static s32 set_greenfield(VSMP_ADAPTER *pAd, u32, char *text)
{
    const bool on = parse_decimal(text) == 1;
    pAd->CommonCfg.HtOperMode = word_with_field(pAd->CommonCfg.HtOperMode, HT_OPER_GREENFIELD, on);
    return on;
}

static s32 set_fixed_tx_mode(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    trim_end(text);
    return pAd->ApCfg.MBSSID[idx].DesiredTxSetting.FixedTxMode = VS_CfgSetFixedTxPhyMode(text);
}

static void set_mcast_bw(TX_RATE_WORD &rate, bool wide) { rate.BW = wide ? BW_40 : BW_20; }

// Sets the channel width of the whole card and of its multicast frames from the first value. Then each value sets the
// width of its BSS.
static void load_ht_bandwidths(const PROFILE &profile, const PROFILE_KEY &row)
{
    const VALUE_LIST values = split_values(profile.value);
    if (values.num == 0)
        return;
    const bool wide = parse_decimal(values.at[0]) == 1;
    wlan_config_set_ht_bw_all(&profile.pAd->wpf_ctrl, wide ? HT_BW_40M : HT_BW_20M);
    set_mcast_bw(profile.pAd->CommonCfg.McastTransmit2G, wide);
    set_mcast_bw(profile.pAd->CommonCfg.McastTransmit5G, wide);
    log_profile_value(row, wide);
    for (u32 i = 0; i < std::min(values.num, MAX_MBSSID_NUM); i++)
        row.set(profile.pAd, i, values.at[i]);
}

static s32 set_secondary_channel_offset(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    const bool above = parse_decimal(text) != 0;
    wlan_config_set_ext_cha(&pAd->ApCfg.MBSSID[idx].wdev, above ? EXT_CHA_ABOVE : EXT_CHA_BELOW);
    LOG(LOG_CFG, LOG_OFF, "HT: Ext Channel = %s\n", above ? "ABOVE" : "BELOW");
    return above;
}

static void load_secondary_channel_offsets(const PROFILE &profile, const PROFILE_KEY &row)
{
    load_value_per_bss_slot(profile, row);
    for (MBSS_ENTRY &bss : bss_list(profile.pAd))
        if (wlan_config_get_ext_cha(&bss.wdev) == EXT_CHA_UNASSIGNED)
            wlan_config_set_ext_cha(&bss.wdev, wlan_config_get_ext_cha(&profile.pAd->ApCfg.MBSSID[0].wdev));
}

static s32 set_bss_mcs(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    const s32 wanted = parse_decimal(text);
    const u8 mcs = wanted < 0 || wanted > 32 ? MCS_AUTO : u8(wanted);
    pAd->ApCfg.MBSSID[idx].DesiredTxSetting.MCS = mcs & 0x7F;
    LOG(LOG_CFG, LOG_TRACE, "(IF-vn%d) HT: MCS = %s(%d)\n", idx, mcs == MCS_AUTO ? "AUTO" : "Fixed", mcs);
    return mcs;
}

static s32 stream_count_or_one(s32 value) { return value < 0 || value > 4 ? 1 : value; }

static constexpr const char *kOperation[] = {"Mixed Mode", "Green Field"};
static constexpr const char *kWidth[] = {"20 MHz", "40 MHz"};
static constexpr PROFILE_KEY kInterfaces[] = {
    {"HT_LDPC", TRIM, load_value_per_bss_slot, set_bss_wlan_value<wlan_config_set_ht_ldpc>,
     "(IF-vn%d) HT: HT_LDPC = %d\n"},
    {"HT_OpMode", TRIM, load_single_value, set_greenfield, "HT: Operate Mode = %s\n", LOG_TRACE, kOperation},
    {"FixedTxMode", TRIM, load_value_per_bss_slot, set_fixed_tx_mode, "(IF-vn%d) Fixed Tx Mode = %d\n"},
    {"HT_BW", TRIM, load_ht_bandwidths, set_bss_wlan_value<wlan_config_set_ht_bw, is_one>, "HT: Channel Width = %s\n",
     LOG_TRACE, kWidth},
    {"HT_EXTCHA", TRIM, load_secondary_channel_offsets, set_secondary_channel_offset},
    {"HT_MCS", TRIM, load_value_per_bss_slot, set_bss_mcs},
    {"HT_STBC", TRIM, load_value_per_bss_slot, set_bss_wlan_value<wlan_config_set_ht_stbc>,
     "(IF-vn%d) HT: HT_STBC = %d\n"},
    {"HT_40MHZ_INTOLERANT", TRIM, load_single_value,
     set_common_field<&COMMON_CONFIG::bForty_Mhz_Intolerant, is_nonzero>, "HT: 40MHZ INTOLERANT = %d\n"},
    {"HT_TxStream", TRIM, load_value_per_bss_slot, set_bss_wlan_value<wlan_config_set_tx_stream, stream_count_or_one>,
     "(IF-vn%d) HT: Tx Stream = %d\n"},
    {"HT_RxStream", TRIM, load_value_per_bss_slot, set_bss_wlan_value<wlan_config_set_rx_stream, stream_count_or_one>,
     "(IF-vn%d) HT: Rx Stream = %d\n"},
};

// --- coexistence ----------------------------------------------------------------------------------------------------
static s32 set_green_ap(VSMP_ADAPTER *pAd, u32, char *text)
{
    greenap_set_capability(&pAd->GreenAp, parse_decimal(text) != 0);
    return greenap_get_capability(&pAd->GreenAp);
}

struct OBSS_PARAM {
    u16 COMMON_CONFIG::*field;
    u32 least, most;
    u16 usual;
    // Log lines for an accepted and for a refused value; refused is null if any value is accepted.
    const char *taken, *refused;
};
static constexpr OBSS_PARAM kObssParams[] = {
    {&COMMON_CONFIG::Dot11OBssScanPassiveDwell, 5, 1000, 20, "OBSSScanParam for Dot11OBssScanPassiveDwell=%d\n",
     "Invalid OBSSScanParam for Dot11OBssScanPassiveDwell(%d), should in range 5~1000\n"},
    {&COMMON_CONFIG::Dot11OBssScanActiveDwell, 10, 1000, 10, "OBSSScanParam for Dot11OBssScanActiveDwell=%d\n",
     "Invalid OBSSScanParam for Dot11OBssScanActiveDwell(%d), should in range 10~1000\n"},
    {&COMMON_CONFIG::Dot11BssWidthTriggerScanInt, 0, ~0u, 300, "OBSSScanParam for Dot11BssWidthTriggerScanInt=%d\n"},
    {&COMMON_CONFIG::Dot11OBssScanPassiveTotalPerChannel, 200, 10000, 200,
     "OBSSScanParam for Dot11OBssScanPassiveTotalPerChannel=%d\n",
     "Invalid OBSSScanParam for Dot11OBssScanPassiveTotalPerChannel(%d), should in range 200~10000\n"},
    {&COMMON_CONFIG::Dot11OBssScanActiveTotalPerChannel, 20, 10000, 20,
     "OBSSScanParam for Dot11OBssScanActiveTotalPerChannel=%d\n",
     "Invalid OBSSScanParam for Dot11OBssScanActiveTotalPerChannel(%d), should in range 20~10000\n"},
    {&COMMON_CONFIG::Dot11BssWidthChanTranDelayFactor, 0, ~0u, 5,
     "OBSSScanParam for Dot11BssWidthChanTranDelayFactor=%d\n"},
    {&COMMON_CONFIG::Dot11OBssScanActivityThre, 0, ~0u, 25, "OBSSScanParam for Dot11BssWidthChanTranDelayFactor=%d\n"},
};

static void update_width_transition_delay(COMMON_CONFIG &cfg)
{
    cfg.Dot11BssWidthChanTranDelay = cfg.Dot11BssWidthTriggerScanInt * u32(cfg.Dot11BssWidthChanTranDelayFactor);
}

void set_obss_scan_defaults(COMMON_CONFIG *cfg)
{
    for (const OBSS_PARAM &param : kObssParams)
        cfg->*(param.field) = param.usual;
    update_width_transition_delay(*cfg);
}

void set_obss_scan_params(COMMON_CONFIG *to, const VALUE_LIST &values, const char *not_seven)
{
    COMMON_CONFIG &cfg = *to;
    for (u32 i = 0; i < std::min(values.num, u32(std::size(kObssParams))); i++) {
        const OBSS_PARAM &param = kObssParams[i];
        const u32 value = u32(parse_decimal(values.at[i]));
        if (value < param.least || value > param.most) {
            LOG(LOG_CFG, LOG_ERROR, param.refused, value);
            continue;
        }
        cfg.*param.field = u16(value);
        LOG(LOG_CFG, LOG_TRACE, param.taken, value);
    }
    if (values.num != std::size(kObssParams)) {
        LOG(LOG_CFG, LOG_ERROR, not_seven);
        set_obss_scan_defaults(&cfg);
    }
    update_width_transition_delay(cfg);
    LOG(LOG_CFG, LOG_TRACE, "OBSSScanParam for Dot11BssWidthChanTranDelay=%ld\n", cfg.Dot11BssWidthChanTranDelay);
}

static void load_obss_scan_params(const PROFILE &profile, const PROFILE_KEY &)
{
    set_obss_scan_params(&profile.pAd->CommonCfg, split_values(profile.value),
                         "Wrong OBSSScanParamtetrs format in dat file!!!!! Use default value.\n");
}

static s32 set_rx_vectors_enabled(VSMP_ADAPTER *pAd, u32, char *text)
{
    const s32 value = parse_decimal(text);
    pAd->CommonCfg.bRXVOn = u8(value);
    return value == 1;
}

static constexpr PROFILE_KEY kCoexistence[] = {
    {"GreenAP", TRIM, load_single_value, set_green_ap, "HT: greenap_cap = %d\n", LOG_OFF},
    {"HT_DisallowTKIP", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::HtDisallowTKIP, is_one>,
     "HT: Disallow TKIP mode = %s\n", LOG_TRACE, kOn},
    {"OBSSScanParam", TRIM, load_obss_scan_params},
    {"HT_BSSCoexistence", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::bBssCoexEnable, is_one>,
     "HT: 20/40 BssCoexSupport = %s\n", LOG_TRACE, kOn},
    {"HT_BSSCoexApCntThr", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::BssCoexApCntThr>,
     "HT: 20/40 BssCoexApCntThr = %d\n"},
    {"BurstMode", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::RaBurstMode, is_one>,
     "HT: RaBurstMode= %d\n"},
    {"TXRX_RXV_ON", TRIM, load_single_value, set_rx_vectors_enabled, "TXRX_RXV_ON = %s\n", LOG_TRACE, kOn},
};

// --- VHT ------------------------------------------------------------------------------------------------------------
static s32 set_vht_bw(VSMP_ADAPTER *pAd, u32, char *text)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    const s32 wanted = parse_decimal(text);
    u8 bw = wanted >= VHT_BW_20_40M && wanted <= VHT_BW_80P80M ? u8(wanted) : u8(VHT_BW_20_40M);
    if (cfg.dbdc_mode) // if both bands are in use, each supports at most 80 MHz
        bw = std::min<u8>(bw, VHT_BW_80M);
    cfg.vht_bw = cfg.vht_bw_saved = bw;
    wlan_config_set_vht_bw_all(&pAd->wpf_ctrl, bw);
    LOG(LOG_CFG, LOG_TRACE, "VHT: Channel Width = %s MHz\n", VhtBw2Str(bw));
    return bw;
}

static s32 is_static_bw_signal(s32 value) { return value == 1 ? 1 : 0; }

static s32 set_secondary_80mhz_centre(VSMP_ADAPTER *pAd, u32, char *text)
{
    const s32 channel = parse_decimal(text);
    pAd->CommonCfg.vht_cent_ch2 = vht_cent_ch_freq(u8(channel), VHT_BW_80M);
    LOG(LOG_CFG, LOG_TRACE, "VHT: Secondary80 = %ld, Center = %d\n", channel, pAd->CommonCfg.vht_cent_ch2);
    return channel;
}

static s32 set_2g_256qam(VSMP_ADAPTER *pAd, u32, char *text)
{
    const s32 value = parse_decimal(text);
    pAd->CommonCfg.GBand256Qam = value != 0;
    return value;
}

static constexpr const char *kVhtGuard[] = {"Disabled", "Enable"};
static constexpr PROFILE_KEY kVht[] = {
    {"VHT_BW", TRIM, load_single_value, set_vht_bw},
    {"VHT_SGI", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::vht_sgi, is_nonzero>,
     "VHT: Short GI for 80Mhz/160Mhz  = %s\n", LOG_TRACE, kVhtGuard},
    {"VHT_STBC", TRIM, load_value_per_bss_slot, set_bss_wlan_value<wlan_config_set_vht_stbc>,
     "(IF-vn%d) VHT: VHT_STBC = %d\n"},
    {"VHT_BW_SIGNAL", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::vht_bw_signal, is_static_bw_signal>,
     "VHT: BW SIGNALING = %d\n"},
    {"VHT_DisallowNonVHT", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::bNonVhtDisallow, is_nonzero>,
     "VHT: VHT_DisallowNonVHT = %d\n"},
    {"VHT_LDPC", TRIM, load_value_per_bss_slot, set_bss_wlan_value<wlan_config_set_vht_ldpc>,
     "(IF-vn%d) VHT: VHT_LDPC = %d\n"},
    {"VHT_Sec80_Channel", TRIM, load_single_value, set_secondary_80mhz_centre},
    {"G_BAND_256QAM", TRIM, load_single_value, set_2g_256qam, "VHT: G_BAND_256QAM = %ld\n"},
};

void load_repeater_ht_and_vht_settings(const PROFILE &profile)
{
    load_profile_keys(profile, kRepeater);
    load_band_keys(profile, kHtBands);
    load_profile_keys(profile, kBlockAck);
    load_profile_keys(profile, kInterfaces);
    load_profile_keys(profile, kCoexistence);
    load_profile_keys(profile, kVht);
}
