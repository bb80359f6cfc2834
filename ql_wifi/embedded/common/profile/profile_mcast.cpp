// Applies the profile's keys for the transmit rate of multicast frames. Their first value is always for 2.4 GHz,
// although most lists of a merged profile begin with 5 GHz.
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include <algorithm>

static void set_legacy_mode_at_20mhz(TX_RATE_WORD &rate, u8 mode)
{
    rate.MODE = mode;
    rate.BW = BW_20;
}

static void set_mcast_mode(TX_RATE_WORD &rate, bool is_5g, u8 mode)
{
    switch (mode) {
    case MCAST_DISABLE:
        rate = {};
        set_legacy_mode_at_20mhz(rate, is_5g ? MODE_OFDM : MODE_CCK);
        return;
    case MCAST_CCK:
        if (is_5g)
            LOG(LOG_CFG, LOG_OFF, "Could not set CCK mode for 5G band so set OFDM!\n");
        set_legacy_mode_at_20mhz(rate, is_5g ? MODE_OFDM : MODE_CCK);
        return;
    case MCAST_OFDM:
        set_legacy_mode_at_20mhz(rate, MODE_OFDM);
        return;
    case MCAST_HTMIX:
        rate.MODE = MODE_HTMIX;
        return;
    case MCAST_VHT:
        rate.MODE = MODE_VHT;
        return;
    default:
        LOG(LOG_CFG, LOG_OFF, "Unknown Multicast PhyMode %d.\n", mode);
        LOG(LOG_CFG, LOG_OFF, "Set the default mode, MCAST_CCK!\n");
        set_legacy_mode_at_20mhz(rate, MODE_CCK);
    }
}

static void load_mcast_phy_modes(const PROFILE &profile, TX_RATE_WORD *const (&rates)[HDEV_BAND_NUM])
{
    const VALUE_LIST values =
        read_profile_value(profile, "McastPhyMode", 32, TRIM) ? split_values(profile.value) : VALUE_LIST{};
    for (u32 i = 0; i < std::min(values.num, HDEV_BAND_NUM); i++) {
        const s32 mode = parse_decimal(values.at[i]);
        log_args<log_line>(LOG_ANY, LOG_OFF, "%s: Mcast frame, i=%d,  Mode=%d!\n", "VSMPSetProfileParameters", i, mode);
        rates[i]->BW = wlan_config_get_configured_ht_bw(&profile.pAd->ApCfg.MBSSID[0].wdev) & 3;
        set_mcast_mode(*rates[i], i == 1, u8(mode));
    }
    if (values.num == 0)
        *rates[0] = *rates[1] = {};
    if (values.num == 1) {
        *rates[1] = *rates[0];
        if (rates[1]->MODE == MODE_CCK)
            rates[1]->MODE = MODE_OFDM;
    }
}

static bool is_mcs_valid_for_mode(const TX_RATE_WORD &rate, bool is_5g, u8 mcs)
{
    constexpr u8 short_preamble = 0x8;
    if (rate.MODE == MODE_CCK && is_5g) {
        LOG(LOG_CFG, LOG_OFF, "Could not set CCK mode for 5G band!\n");
        return false;
    }
    if (rate.MODE == MODE_CCK && (mcs & ~short_preamble) >= 4) {
        LOG(LOG_CFG, LOG_OFF, "MCS must in range of 0 ~ 3 and 8 ~ 11 for CCK Mode.\n");
        return false;
    }
    if (rate.MODE == MODE_OFDM && mcs >= 8) {
        LOG(LOG_CFG, LOG_OFF, "MCS must in range from 0 to 7 for OFDM Mode.\n");
        return false;
    }
    return true;
}

static void load_mcast_mcs(const PROFILE &profile, TX_RATE_WORD *const (&rates)[HDEV_BAND_NUM])
{
    if (!read_profile_value(profile, "McastMcs", 32, TRIM)) {
        rates[0]->MCS = rates[1]->MCS = 0;
        return;
    }
    const VALUE_LIST values = split_values(profile.value);
    for (u32 i = 0; i < std::min(values.num, HDEV_BAND_NUM); i++) {
        const s32 mcs = parse_decimal(values.at[i]);
        log_args<log_line>(LOG_ANY, LOG_OFF, "%s: Mcast frame, i=%d,  MCS=%d!\n", "VSMPSetProfileParameters", i, mcs);
        if (is_mcs_valid_for_mode(*rates[i], i == 1, u8(mcs)))
            rates[i]->MCS = mcs & 0x3F;
    }
}

void load_mcast_rates(const PROFILE &profile)
{
    TX_RATE_WORD *const rates[] = {&profile.pAd->CommonCfg.McastTransmit2G, &profile.pAd->CommonCfg.McastTransmit5G};
    load_mcast_phy_modes(profile, rates);
    load_mcast_mcs(profile, rates);
}
