#include "ql_wifi/embedded/common/power/tx_power.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/regulatory.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <cstring>
#include <iterator>

u8 GetMaxTxPwr(const VSMP_ADAPTER *pAd, u8 band) { return *std::ranges::max_element(pAd->TxPowerSKU[band]); }

// --- regulatory limits ----------------------------------------------------------------------------------------------
u8 GetRegulatoryMaxTxPwr(const VSMP_ADAPTER *pAd, u8 channel)
{
    const char *country = pAd->CommonCfg.CountryCode;
    const bool is_us = std::strncmp(country, "US", 2) == 0;
    if (!is_us && std::strncmp(country, "JP", 2) != 0) {
        LOG(LOG_POWER, LOG_ERROR, "%s: Unknow Country (%s)\n", __func__, country);
        return TX_POWER_UNLIMITED;
    }
    const std::span<const REGULATORY_INFO> classes = is_us ? USARegulatoryInfo : JapanRegulatoryInfo;
    for (const u8 number : pAd->RegulatoryClass) {
        if (number >= classes.size()) {
            LOG(LOG_POWER, LOG_ERROR, "%s: %c%c Unknow Requlatory class (%d)\n", __func__, country[0], country[1],
                number);
            return TX_POWER_UNLIMITED;
        }
        if (get_class_by_channel(classes[number].ChannelSet, channel))
            return classes[number].MaxTxPwr;
    }
    return TX_POWER_UNLIMITED;
}

// --- power of sent frames -------------------------------------------------------------------------------------------
u8 tx_power_reduction_db(u32 percentage)
{
    constexpr struct {
        u8 above, reduction;
    } rows[] = {{90, 0}, {60, 1}, {30, 3}, {15, 6}, {9, 9}};
    for (const auto &row : rows)
        if (percentage > row.above)
            return row.reduction;
    return 12;
}

// Returns the index of the rate's power offset in RatePower, which contains the offsets of the CCK, OFDM and HT rates
// in this order. -1: the rate has no offset.
static s32 rate_power_index(TX_RATE_WORD rate)
{
    constexpr struct {
        u8 first, num;
    } modes[] = {{0, 4}, {4, 8}, {12, 16}, {12, 16}};
    return rate.MODE < std::size(modes) && rate.MCS < modes[rate.MODE].num ? modes[rate.MODE].first + rate.MCS : -1;
}

static u8 rate_power_offset(const u32 *words, s32 place)
{
    constexpr u8 shift[] = {4, 0, 12, 8, 20, 16, 28, 24};
    return words[place / 8] >> shift[place % 8] & 0xF;
}

// Returns the power offset of the reference rate. Frames at this rate are sent with the base power (VSMP_GetTxPwr).
static u8 reference_rate_power_offset(const u32 *words, TX_RATE_WORD rate, u8 tx_paths)
{
    const auto bits_8_to_11 = [words](u32 word) { return u8(words[word] >> 8 & 0xF); };
    if (rate.MODE < MODE_HTMIX)
        return bits_8_to_11(1);
    if (rate.MODE > MODE_HTGREENFIELD || tx_paths < 1 || tx_paths > 2)
        return 0;
    return bits_8_to_11(1u + tx_paths);
}

s8 VSMP_GetTxPwr(VSMP_ADAPTER *pAd, TX_RATE_WORD rate, u8 channel)
{
    constexpr s32 full = 19;
    const bool is_5g = is_5g_channel(channel);
    const bool wide = HcGetBwByRf(pAd, is_5g ? RF_CAP_5G : RF_CAP_2G) == BW_40;
    const u32 *words = pAd->RatePower[wide][is_5g];
    const s32 base = full - tx_power_reduction_db(pAd->CommonCfg.TxPowerPercentage[HcGetBandByChannel(pAd, channel)]);
    const s32 place = rate_power_index(rate);
    if (place < 0)
        return s8(base);
    return s8(base - reference_rate_power_offset(words, rate, pAd->Antenna >> 4 & 0xF) +
              rate_power_offset(words, place));
}

// Switches the radio to its present channel once more, because the firmware applies a new transmit power only with a
// channel switch.
bool apply_tx_power_by_channel_switch(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const CHANNEL_SWITCH_CFG now = pAd->LastSwitch[HcGetBandByWdev(wdev)];
    const bool in_use = HcIsRadioAcq(wdev) || HcBandHasOtherOpenWdev(pAd, wdev);
    if (!in_use || HcIsRadioOff(pAd, wdev) || !HcIsBandTuned(pAd, wdev) || now.bScan)
        return true; // the next channel switch applies the new power
    pAd->archOps.archSwitchChannel(pAd, now);
    if (is_5g_channel(now.ControlChannel))
        restart_detectors(pAd);
    return HcIsBandTuned(pAd, wdev);
}

void ChangeToCellPowerLimit(VSMP_ADAPTER *pAd, u8 band, u8 most)
{
    constexpr struct {
        u8 below, percentage;
    } rows[] = {{6, 6}, {9, 10}, {12, 25}, {14, 50}, {15, 75}, {TX_POWER_UNLIMITED, 100}};
    const u32 configured = pAd->CommonCfg.TxPowerConfigured[band];
    const auto *row = std::find_if(rows, std::end(rows), [most](const auto &r) { return most < r.below; });
    const bool is_limited = row != std::end(rows);
    pAd->CommonCfg.TxPowerPercentage[band] = is_limited ? std::min<u32>(row->percentage, configured) : configured;
}
