#include "ql_wifi/embedded/common/modes/mlme_rates.h"

#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/modes/ht_station.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <iterator>

const DESIRED_TX_SETTING &desired_tx_setting(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const bool link = wdev->wdev_type == WDEV_TYPE_APCLI;
    const u8 idx = wdev->func_idx < (link ? MAX_APCLI_NUM : MAX_MBSSID_NUM) ? wdev->func_idx : 0;
    return link ? pAd->ApCfg.ApCliTab[idx].DesiredTxSetting : pAd->ApCfg.MBSSID[idx].DesiredTxSetting;
}

namespace {

constexpr u8 BASIC_RATE = 0x80;

std::span<u8> supported_rates(WDEV *wdev)
{
    return {wdev->SupRate, std::min<size_t>(wdev->SupRateLen, sizeof wdev->SupRate)};
}
std::span<u8> extended_rates(WDEV *wdev)
{
    return {wdev->ExtRate, std::min<size_t>(wdev->ExtRateLen, sizeof wdev->ExtRate)};
}

struct RateSummary {
    u8 desired_num, max_desired;
    u8 max, min; // highest and lowest supported rate index
    u32 basic;   // basic rates: bit n stands for rate index n
};

RateSummary summarize_rates(WDEV *wdev)
{
    constexpr u32 always_basic = 1 << 4 | 1 << 6 | 1 << 8; // bits of the rate indexes for 6, 12 and 24 Mbit/s
    RateSummary sum{.min = RATE_IDX_NUM - 1};
    for (const u8 rate : wdev->DesireRate) {
        if (!rate)
            break;
        sum.desired_num++;
        sum.max_desired = std::max(sum.max_desired, index_of_supported_rate(rate));
    }
    for (const std::span<u8> rates : {supported_rates(wdev), extended_rates(wdev)}) {
        for (const u8 rate : rates) {
            const u8 idx = index_of_supported_rate(rate);
            sum.max = std::max(sum.max, idx);
            sum.min = std::min(sum.min, idx);
            if (rate & BASIC_RATE || always_basic & 1 << idx)
                sum.basic |= 1 << idx;
        }
    }
    return sum;
}

void set_expected_ack_rates(u8 (&ack_rate)[RATE_IDX_NUM], u32 basic)
{
    u8 highest = 0;
    for (u8 idx = 0; idx < RATE_IDX_NUM; idx++) {
        if (basic & 1u << idx)
            highest = idx;
        ack_rate[idx] = highest;
    }
}

u8 fixed_rate_index(const RateSummary &sum, u8 mcs)
{
    constexpr u8 cck_rates = 4, ofdm_rates = 8;
    if (sum.desired_num <= cck_rates)
        return mcs < cck_rates ? mcs : sum.min;
    return mcs < ofdm_rates ? u8(RATE_IDX_6M + mcs) : sum.min;
}

void set_legacy_rate(TX_RATE_WORD *setting, bool ofdm, u8 idx)
{
    setting->MODE = ofdm ? MODE_OFDM : MODE_CCK;
    setting->MCS = ofdm ? OfdmRateToRxwiMCS[idx] : std::min(idx, RATE_IDX_11M);
}

void update_management_and_rts_rates(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const bool cck = !is_5g_channel(wdev->channel) && wdev->PhyMode & WMODE_B;
    const u8 band = HcGetBandByWdev(wdev);
    pAd->RtsRate[band] = cck ? RATE_IDX_11M : RATE_IDX_6M;
    set_legacy_rate(&wdev->MgmtTxRate, !cck, cck ? 0 : RATE_IDX_6M);

    TX_RATE_WORD &without_entry = pAd->MacTab.Content[0].HTPhyMode;
    without_entry = wdev->MgmtTxRate;
    if (!cck)
        without_entry.MCS = OfdmRateToRxwiMCS[RATE_IDX_24M];
    TX_RATE_WORD &of_band = pAd->MlmeTransmit[band];
    if (rate_bits(of_band) == 0)
        of_band = without_entry;
}

} // namespace

u8 legacy_rate_index(TX_RATE_WORD rate)
{
    if (rate.MODE == MODE_CCK)
        return rate.MCS & 3;
    return rate.MODE == MODE_OFDM ? u8(RATE_IDX_6M + (rate.MCS & 7)) : RATE_IDX_NUM;
}

u8 index_of_supported_rate(u8 rate)
{
    const u8 *found = std::find(std::begin(RateIdTo500Kbps), std::end(RateIdTo500Kbps), rate & ~BASIC_RATE);
    return found == std::end(RateIdTo500Kbps) ? RATE_IDX_11M : u8(found - RateIdTo500Kbps);
}

void VSMPCheckRates(VSMP_ADAPTER *, u8 *rates, u8 *count, u8 phy_mode)
{
    const u8 *end = RateIdTo500Kbps + (phy_mode == WMODE_B ? RATE_IDX_6M : RATE_IDX_NUM);
    const u8 *kept = std::remove_if(
        rates, rates + *count, [end](u8 rate) { return std::find(RateIdTo500Kbps, end, rate & ~BASIC_RATE) == end; });
    *count = u8(kept - rates);
}

// --- transmit settings of an interface -------------------------------------------------------------------------------
static u32 basic_rate_mask(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    constexpr u32 cck = 0x00F, ofdm_basic = 0x150;
    const u32 rates = pAd->CommonCfg.BasicRateBitmap[HcGetBandByWdev(wdev)];
    return is_5g_channel(wdev->channel) ? (rates & ~cck) | ofdm_basic : rates;
}

void UpdateBasicRateBitmap(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    constexpr u32 all = 0xFFF;
    const u32 basic = basic_rate_mask(pAd, wdev);
    if (basic > all)
        return;
    for (const std::span<u8> rates : {std::span(wdev->SupRate), std::span(wdev->ExtRate)}) {
        for (u8 &rate : rates) {
            rate &= ~BASIC_RATE;
            if (rate && basic & 1u << index_of_supported_rate(rate))
                rate |= BASIC_RATE;
        }
    }
}

void MlmeUpdateTxRates(VSMP_ADAPTER *pAd, u8 is_link_up, u8 apidx)
{
    const AP_CFG &ap = pAd->ApCfg;
    const bool link = apidx >= APCLI_IDX_BASE;
    if (link && apidx >= APCLI_IDX_BASE + MAX_APCLI_NUM) {
        LOG(LOG_MGMT, LOG_ERROR, "%s(): invalid idx(%d)\n", __func__, apidx);
        return;
    }
    if (!link && (apidx >= ap.BssidNum || apidx >= pAd->chipCap.bcn_slot_num || apidx >= MAX_MBSSID_NUM)) {
        LOG(LOG_MGMT, LOG_ERROR, "%s(): invalid apidx(%d)\n", __func__, apidx);
        return;
    }
    MlmeUpdateTxRatesWdev(pAd, is_link_up, get_wdev_by_idx(pAd, apidx));
}

void MlmeUpdateTxRatesWdev(VSMP_ADAPTER *pAd, u8 is_link_up, WDEV *wdev)
{
    UpdateBasicRateBitmap(pAd, wdev);
    const RateSummary sum = summarize_rates(wdev);
    const u8 mcs = desired_tx_setting(pAd, wdev).MCS;
    wdev->bAutoTxRateSwitch = mcs == MCS_AUTO;
    set_expected_ack_rates(pAd->ExpectedACKRate[HcGetBandByWdev(wdev)], sum.basic);
    LOG(LOG_MGMT, LOG_TRACE, "%s():[MaxSupport = %d] = MaxDesire %d Mbps\n", __func__, RateIdToMbps[sum.max],
        RateIdToMbps[sum.max_desired]);

    wdev->MaxDesiredRate = sum.max_desired;
    wdev->MinTxRate = sum.min;
    wdev->MaxTxRate = wdev->TxRate = std::min(sum.max, sum.max_desired);
    u8 rate = sum.max_desired;
    if (wdev->bAutoTxRateSwitch) {
        if (is_link_up)
            wdev->TxRate = std::min(wdev->TxRate, RATE_IDX_24M); // TxRate is logged, and selects CCK or OFDM below
        wdev->TxRateSwitchPending = 0;
    } else {
        rate = fixed_rate_index(sum, mcs);
    }
    wdev->HTPhyMode = wdev->MaxHTPhyMode = wdev->MinHTPhyMode = {};
    set_legacy_rate(&wdev->MaxHTPhyMode, wdev->TxRate >= RATE_IDX_6M, rate);
    wdev->HTPhyMode = wdev->MaxHTPhyMode;
    if (!is_link_up || pAd->OpMode == OPMODE_AP)
        update_management_and_rts_rates(pAd, wdev);

    LOG(LOG_MGMT, LOG_TRACE, " %s(): (MaxDesire=%d, MaxSupport=%d, MaxTxRate=%d, MinRate=%d, Rate Switching =%d)\n",
        __func__, RateIdToMbps[sum.max_desired], RateIdToMbps[sum.max], RateIdToMbps[wdev->MaxTxRate],
        RateIdToMbps[wdev->MinTxRate], wdev->bAutoTxRateSwitch);
    LOG(LOG_MGMT, LOG_TRACE, " %s(): (TxRate=%d, RtsRate=%d, BasicRateBitmap=0x%04lx)\n", __func__,
        RateIdToMbps[wdev->TxRate], RateIdToMbps[pAd->RtsRate[HcGetBandByWdev(wdev)]], basic_rate_mask(pAd, wdev));
}

// --- HT and VHT ------------------------------------------------------------------------------------------------------
static TX_RATE_WORD max_ht_rate(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    constexpr u8 mcs_32 = 32; // HT MCS 32: 6 Mbit/s at 40 MHz, used only if it is configured
    const DESIRED_HT_PHY &phy = wdev->DesiredHtPhy;
    const u8 *mcs_set = wdev->DesiredHtPhyInfo.MCSSet;
    const bool greenfield = phy.GF && wdev->HtCapability.Info & HT_CAP_GREENFIELD;
    const bool wide = wlan_operate_get_ht_bw(wdev) == HT_BW_40M;
    const u8 tx_paths = pAd->Antenna >> 4 & 0xF;

    TX_RATE_WORD rate{};
    rate.MODE = greenfield ? MODE_HTGREENFIELD : MODE_HTMIX;
    rate.BW = wide ? BW_40 : BW_20;
    rate.ShortGI = wide ? phy.ShortGI40 : phy.ShortGI20;
    rate.STBC = phy.TxSTBC && tx_paths > 1;
    rate.MCS =
        (usable_fixed_mcs(pAd, wdev, nullptr).mcs == mcs_32 ? mcs_32 : get_ht_max_mcs(pAd, mcs_set, mcs_set)) & 0x3F;
    return rate;
}

static void set_max_vht_rate(const VSMP_ADAPTER *pAd, const WDEV *wdev, TX_RATE_WORD *rate)
{
    constexpr u8 widths[] = {BW_20, BW_80, BW_160, BW_160}; // index: VHT_BW_*
    const u8 vht_bw = wdev->DesiredHtPhyInfo.vht_bw;
    if (vht_bw != VHT_BW_20_40M && vht_bw < std::size(widths))
        rate->BW = widths[vht_bw] & 3;
    rate->MODE = MODE_VHT;
    rate->MCS = rate->BW == BW_20 ? 8 : 9;
    rate->ShortGI = pAd->CommonCfg.vht_sgi != 0;
}

void MlmeUpdateHtTxRates(VSMP_ADAPTER *pAd, u8 apidx)
{
    LOG(LOG_MGMT, LOG_TRACE, "%s()===> \n", __func__);
    WDEV *wdev = get_wdev_by_idx(pAd, apidx);
    if (!wdev) {
        LOG(LOG_MGMT, LOG_ERROR, "%s(): invalid apidx(%d)\n", __func__, apidx);
        return;
    }
    DESIRED_HT_PHY_INFO &info = wdev->DesiredHtPhyInfo;
    if (!info.HtEnable)
        return;

    wdev->MaxHTPhyMode = max_ht_rate(pAd, wdev);
    wdev->MinHTPhyMode.MCS = 0;
    wdev->MinHTPhyMode.BW = BW_20;
    wdev->bAutoTxRateSwitch = info.MCSSet[0] == 0xFF;
    if (wdev->PhyMode & WMODE_AC) {
        vsmp_set_vht(pAd, &info);
        if (info.VhtEnable)
            set_max_vht_rate(pAd, wdev, &wdev->MaxHTPhyMode);
    }
    wdev->HTPhyMode = wdev->MaxHTPhyMode;

    const TX_RATE_WORD rate = wdev->HTPhyMode;
    LOG(LOG_MGMT, LOG_TRACE, " %s():<---.AMsduSize = %d  \n", __func__, wdev->DesiredHtPhy.AmsduSize);
    LOG(LOG_MGMT, LOG_TRACE, "TX: MCS[0] = %x (choose %d), BW = %d, ShortGI = %d, MODE = %d,  \n", info.MCSSet[0],
        rate.MCS, rate.BW, rate.ShortGI, rate.MODE);
    LOG(LOG_MGMT, LOG_TRACE, "%s():<=== \n", __func__);
}

void MlmeSetTxPreamble(VSMP_ADAPTER *pAd, u8 use_short)
{
    (use_short ? flags_set : flags_clear)(&pAd->OpStatusFlags, OP_STATUS_SHORT_PREAMBLE);
    LOG(LOG_MGMT, LOG_TRACE, "MlmeSetTxPreamble = %s PREAMBLE\n", use_short ? "SHORT" : "LONG");
    AsicSetTxPreamble(pAd, use_short);
}

// --- fixed modes of an interface -------------------------------------------------------------------------------------
u8 VSMPStaFixedTxMode(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    if (!entry || !entry->wdev || !is_peer_type(entry->EntryType))
        return 0;
    return desired_tx_setting(pAd, entry->wdev).FixedTxMode;
}

static TX_RATE_WORD fixed_vht_rate(TX_RATE_WORD now, TX_RATE_WORD most)
{
    const u8 streams = most.MCS >> 4; // number of streams - 1
    u8 mcs = std::min<u8>(now.MCS & 0xF, most.BW == BW_20 ? 8 : 9);
    if (mcs == 6 && most.BW == BW_80 && streams == 2)
        mcs = 5; // VHT has no MCS 6 for three streams (streams == 2) at 80 MHz
    now.MODE = MODE_VHT;
    now.BW = most.BW;
    now.MCS = (streams << 4 | mcs) & 0x3F;
    return now;
}

void VSMPUpdateLegacyTxSetting(u8 fixed_tx_mode, MAC_TABLE_ENTRY *entry)
{
    const TX_RATE_WORD now = entry->HTPhyMode;
    const u8 mcs = now.MODE == MODE_VHT ? now.MCS & 0xF : now.MCS;
    TX_RATE_WORD fixed{};
    bool valid = true;
    switch (fixed_tx_mode) {
    case FIXED_TXMODE_CCK:
        fixed.MODE = MODE_CCK;
        fixed.MCS = std::min<u8>(mcs, 3);
        break;
    case FIXED_TXMODE_OFDM:
        valid = now.MODE >= MODE_OFDM;
        fixed.MODE = MODE_OFDM;
        fixed.MCS = std::min<u8>(mcs, 7);
        break;
    case FIXED_TXMODE_VHT:
        valid = now.MODE == MODE_VHT;
        fixed = fixed_vht_rate(now, entry->MaxHTPhyMode);
        break;
    default:
        return;
    }
    if (!valid) {
        LOG(LOG_MGMT, LOG_ERROR, "%s : the fixed TxMode is invalid \n", __func__);
        return;
    }
    entry->HTPhyMode = fixed;
    LOG(LOG_MGMT, LOG_TRACE, "VSMPUpdateLegacyTxSetting : wcid-%d, MODE=%s, MCS=%d \n", entry->wcid,
        get_phymode_str(fixed.MODE), fixed.MCS);
}
