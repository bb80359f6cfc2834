#include "ql_wifi/embedded/common/modes/ht_station.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

static constexpr u8 MCS_32 = 32; // HT MCS 32: 6 Mbit/s at 40 MHz, used only if it is configured

static void announce_non_greenfield_station(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    HT_OPERATION *op = wlan_operate_get_addht(wdev);
    if (op && !(op->Info2 & HT_OP_NON_GF)) {
        op->Info2 = op->Info2 | HT_OP_NON_GF;
        UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
    }
    pAd->MacTab.fAnyStationNonGF[HcGetBandByWdev(wdev)] = TRUE;
}

struct STA_CAP_ROW {
    bool has;
    u32 flag; // STA_CAP_*
};

// Sets or clears each flag, because a station that associates again may have lost a capability.
static void set_station_cap_flags(MAC_TABLE_ENTRY *entry, std::span<const STA_CAP_ROW> rows)
{
    for (const STA_CAP_ROW &row : rows)
        entry->CapFlags = row.has ? entry->CapFlags | row.flag : entry->CapFlags & ~row.flag;
}

// --- HT -------------------------------------------------------------------------------------------------------------
// True: the station supports the secondary channel of the BSS. On 2.4 GHz, some stations don't support all channels.
static bool ht_support_bw_by_channel_boundary(const WDEV *wdev, std::span<const u8> supported)
{
    if (is_5g_channel(wdev->channel) || supported.size() < 2)
        return true;
    s32 first = 1, last = LAST_2G_CHANNEL;
    for (u32 i = 0; i + 1 < supported.size(); i += 2) {
        if (is_5g_channel(supported[i]))
            continue;
        first = supported[i];
        last = supported[i] + supported[i + 1] - 1;
    }
    u8 side = wlan_operate_get_ext_cha(wdev);
    if (side == EXT_CHA_NONE) // the BSS uses 20 MHz for now: checks the side that it will use at 40 MHz
        side = choose_secondary_channel_offset(wdev->sys_handle, wdev->channel, wlan_config_get_ext_cha(wdev));
    if (side == EXT_CHA_ABOVE)
        return last >= wdev->channel + 4;
    return side != EXT_CHA_BELOW || wdev->channel - 4 >= first;
}

void ht_mode_adjust(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, std::span<const u8> supported_channels,
                    const HT_CAPABILITY *peer, const DESIRED_HT_PHY *own)
{
    WDEV *wdev = entry->wdev;
    TX_RATE_WORD &most = entry->MaxHTPhyMode;
    const u32 info = peer->Info;
    most.MODE = MODE_HTGREENFIELD;
    if (!(info & HT_CAP_GREENFIELD) || !own->GF) {
        most.MODE = MODE_HTMIX;
        announce_non_greenfield_station(pAd, wdev);
    }

    // To protect neighbouring networks, a BSS on 2.4 GHz sometimes uses 20 MHz, although 40 MHz is configured. A
    // station that associates meanwhile keeps 40 MHz as its maximum, and uses 40 MHz as soon as the BSS does.
    const bool will_widen = wdev->wdev_type == WDEV_TYPE_AP && !is_5g_channel(wdev->channel);
    const bool wide = info & HT_CAP_WIDTH_40 && wlan_config_get_ht_bw(wdev) == HT_BW_40M &&
                      (will_widen || wlan_operate_get_ht_bw(wdev) == HT_BW_40M) &&
                      ht_support_bw_by_channel_boundary(wdev, supported_channels);
    most.BW = wide ? BW_40 : BW_20;
    most.ShortGI = wide ? own->ShortGI40 && info & HT_CAP_SGI40 : own->ShortGI20 && info & HT_CAP_SGI20;
    if (!wide)
        pAd->MacTab.fAnyStation20Only[HcGetBandByWdev(wdev)] = TRUE;
    most.STBC = own->TxSTBC && info & HT_CAP_RX_STBC;
}

u8 get_ht_max_mcs(const VSMP_ADAPTER *, const u8 *own_set, const u8 *peer_set)
{
    for (u32 mcs = 31; mcs > 0; mcs--)
        if (own_set[mcs / 8] & peer_set[mcs / 8] & 1 << mcs % 8)
            return u8(mcs);
    return 0;
}

void set_ht_fixed_mcs(VSMP_ADAPTER *, MAC_TABLE_ENTRY *entry, u8 wanted, u8 most)
{
    TX_RATE_WORD &rate = entry->MaxHTPhyMode;
    if (wanted == MCS_32)
        rate = {.MCS = MCS_32, .ldpc = rate.ldpc, .BW = BW_40, .MODE = MODE_HTMIX};
    else if (rate.MCS > most)
        rate.MCS = most & 0x3F;
}

static MCS_AND_STREAMS usable_ht_mcs(const WDEV *wdev, const MAC_TABLE_ENTRY *entry, u8 mcs)
{
    u8 streams = std::clamp<u8>(wlan_config_get_tx_stream(wdev), 1, 4);
    while (entry && streams > 1 && !entry->HtMcsSet[streams - 1])
        streams--;
    if (mcs == MCS_32) {
        const bool wide = wlan_operate_get_ht_bw(wdev) == HT_BW_40M &&
                          (!entry || (entry->MaxHTPhyMode.BW != BW_20 && entry->HtMcsSet[MCS_32 / 8] & 1));
        if (!wide)
            LOG(LOG_MGMT, LOG_WARN, "%s: MCS_32 is only supported in 40-MHz, reset it as MCS_0", "VSMPSetIndividualHT");
        return {wide ? MCS_32 : u8(0), 1};
    }
    if (mcs / 8 < streams)
        return {mcs, u8(mcs / 8 + 1)};
    if (streams == 1)
        LOG(LOG_MGMT, LOG_WARN, "%s: MCS(%d) is invalid in 1S, reset it as MCS_7", "VSMPSetIndividualHT", mcs);
    return {u8(8 * streams - 1), streams};
}

// Converts the configured MCS to a VHT MCS that the station supports. Values up to 9 are a VHT MCS, used with all
// streams. Higher values are an HT MCS, which also determines the number of streams. HT MCS 32 becomes MCS 0 with one
// stream.
static MCS_AND_STREAMS usable_vht_mcs(TX_RATE_WORD most, u8 mcs)
{
    constexpr u8 highest = 9;
    MCS_AND_STREAMS use{mcs, u8((most.MCS >> 4) + 1)};
    if (mcs == MCS_32)
        use = {0, 1};
    else if (mcs > highest)
        use = {u8(mcs % 8), std::min(use.streams, u8(mcs / 8 + 1))};
    use.mcs = std::min<u8>(use.mcs, most.MCS & 0xF);
    if (use.mcs == 6 && most.BW == BW_80 && use.streams == 3)
        use.mcs = 5; // MCS 6 doesn't exist for three streams at 80 MHz
    return use;
}

MCS_AND_STREAMS usable_fixed_mcs(const VSMP_ADAPTER *pAd, const WDEV *wdev, const MAC_TABLE_ENTRY *entry)
{
    const u8 mcs = desired_tx_setting(pAd, wdev).MCS;
    if (mcs == MCS_AUTO)
        return {MCS_AUTO, 1};
    if (!entry || entry->MaxHTPhyMode.MODE == MODE_HTMIX || entry->MaxHTPhyMode.MODE == MODE_HTGREENFIELD)
        return usable_ht_mcs(wdev, entry, mcs);
    if (entry->MaxHTPhyMode.MODE == MODE_VHT)
        return usable_vht_mcs(entry->MaxHTPhyMode, mcs);
    return {std::min<u8>(mcs, entry->MaxHTPhyMode.MCS), 1};
}

void apply_fixed_or_auto_rate(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    const DESIRED_TX_SETTING setting = desired_tx_setting(pAd, entry->wdev);
    os_zero_mem(&entry->FixedRate, sizeof entry->FixedRate);
    entry->fgAutoTxRateSwitch = setting.MCS == MCS_AUTO;
    if (setting.MCS == MCS_AUTO)
        return;
    TX_RATE_WORD &rate = entry->HTPhyMode;
    const MCS_AND_STREAMS use = usable_fixed_mcs(pAd, entry->wdev, entry);
    rate.MCS = (rate.MODE == MODE_VHT ? use.mcs | (use.streams - 1) << 4 : use.mcs) & 0x3F;
    if (setting.FixedTxMode != FIXED_TXMODE_CCK || !is_5g_channel(entry->wdev->channel)) // CCK doesn't exist on 5 GHz
        VSMPUpdateLegacyTxSetting(setting.FixedTxMode, entry);
    fix_rate(entry);
}

void set_sta_ht_cap(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const HT_CAPABILITY *peer)
{
    const WDEV *wdev = entry->wdev;
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const u32 info = peer->Info, ext = peer->ExtInfo;
    const bool short_gi = wlan_config_get_ht_gi(wdev) == 1;
    const bool ldpc = wlan_config_get_ht_ldpc(wdev) && pAd->chipCap.phy_feature_flags & PHY_CAP_LDPC;
    const bool amsdu = wdev->DesiredHtPhy.AmsduEnable && !(cfg.REGBACapability & BA_CAP_AUTO);
    const STA_CAP_ROW caps[] = {
        {true, STA_CAP_HT},
        {short_gi && info & HT_CAP_SGI20, STA_CAP_SGI20},
        {short_gi && info & HT_CAP_SGI40, STA_CAP_SGI40},
        {(info & HT_CAP_TX_STBC) != 0, STA_CAP_TX_STBC},
        {(info & HT_CAP_RX_STBC) != 0, STA_CAP_RX_STBC},
        {(ext & HT_EXT_HTC) != 0, STA_CAP_HTC},
        {cfg.HtRdg && ext & HT_EXT_RD_RESPONDER, STA_CAP_RDG},
        {(ext & HT_EXT_MCS_FEEDBACK) == HT_EXT_MCS_FEEDBACK, STA_CAP_MCS_FEEDBACK},
        {ldpc && info & HT_CAP_LDPC, STA_CAP_LDPC},
        {amsdu, STA_CAP_AMSDU},
    };
    set_station_cap_flags(entry, caps);

    entry->AmsduEnable = amsdu; // sent to the firmware with the station record
    entry->MmpsMode = (info & HT_CAP_SMPS) >> 2;
    entry->AMsduSize = (info & HT_CAP_AMSDU_SIZE) != 0;
    entry->MaxRAmpduFactor = peer->Parm & HT_PARM_MAX_AMPDU;
    entry->MpduDensity = (peer->Parm & HT_PARM_MPDU_DENSITY) >> 2;
}

// --- VHT ------------------------------------------------------------------------------------------------------------
static u8 common_vht_width(u8 own_bw, const VHT_CAPABILITY *peer, const VHT_OPERATION *op)
{
    constexpr u8 widths[] = {BW_40, BW_80, BW_160, BW_160}; // index: VHT_BW_*
    const u8 runs = op ? widths[check_vht_op_bw(op) & 3] : u8(BW_160),
             can = peer->Info & VHT_CAP_WIDTH_SET ? BW_160 : BW_80;
    return std::min({widths[own_bw & 3], runs, can});
}

// True: the peer receives VHT rates with a number of streams that we can send.
static bool has_common_vht_rate(const WDEV *wdev, const VHT_CAPABILITY *peer)
{
    constexpr u32 none = 3;
    const u32 map = peer->RxMcsMap;
    for (u32 streams = 0; streams < wlan_config_get_tx_stream(wdev); streams++)
        if ((map >> 2 * streams & 3) != none)
            return true;
    return false;
}

void vht_mode_adjust(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const VHT_CAPABILITY *peer, const VHT_OPERATION *op)
{
    WDEV *wdev = entry->wdev;
    TX_RATE_WORD &most = entry->MaxHTPhyMode;
    const u32 info = peer->Info;
    if (!has_common_vht_rate(wdev, peer)) // the station gets HT rates
        return;
    most.MODE = MODE_VHT;
    announce_non_greenfield_station(pAd, wdev);
    if (most.BW != BW_40)
        return;

    const u8 own_bw = vht_bw_in_use(wdev);
    LOG(LOG_MGMT, LOG_TRACE, "%s: DesiredHtPhyInfo->vht_bw=%d, ch_width=%d", __func__, own_bw,
        (info & VHT_CAP_WIDTH_SET) >> 2);
    most.BW = common_vht_width(own_bw, peer, op) & 3;
    most.ShortGI = pAd->CommonCfg.vht_sgi && info & (most.BW == BW_160 ? VHT_CAP_SGI160 : VHT_CAP_SGI80);
    most.STBC = wlan_config_get_vht_stbc(wdev) && info & VHT_CAP_RX_STBC;
}

void dot11_vht_mcs_to_internal_mcs(VSMP_ADAPTER *, const WDEV *wdev, const VHT_CAPABILITY *peer, TX_RATE_WORD *rate)
{
    // Highest MCS for each width (BW_*) and number of streams.
    constexpr u8 limits[4][4] = {{8, 8, 9, 8}, {9, 9, 9, 9}, {9, 9, 9, 9}, {9, 9, 8, 9}};
    const u16 map = peer->RxMcsMap;
    for (u32 streams = 1; streams <= 4 && streams <= wlan_config_get_tx_stream(wdev); streams++) {
        const u8 code = map >> 2 * (streams - 1) & 3;
        if (code == 3)
            continue;
        const u8 mcs = std::min<u8>(u8(7 + code), limits[rate->BW][streams - 1]);
        rate->MCS = u16((streams - 1) << 4 | mcs) & 0x3F;
    }
}

void set_vht_cap(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const VHT_CAPABILITY *peer)
{
    const WDEV *wdev = entry->wdev;
    const u32 info = peer->Info;
    const bool ldpc = wlan_config_get_vht_ldpc(wdev) && pAd->chipCap.phy_feature_flags & PHY_CAP_LDPC;
    const bool short_gi = pAd->CommonCfg.vht_sgi, stbc = wlan_config_get_vht_stbc(wdev);
    const STA_CAP_ROW caps[] = {
        {true, STA_CAP_VHT},
        {ldpc && info & VHT_CAP_LDPC, STA_CAP_VHT_LDPC},
        {short_gi && info & VHT_CAP_SGI80, STA_CAP_VHT_SGI80},
        {short_gi && info & VHT_CAP_SGI160, STA_CAP_VHT_SGI160},
        {stbc && info & VHT_CAP_TX_STBC, STA_CAP_VHT_TX_STBC},
        {stbc && info & VHT_CAP_RX_STBC, STA_CAP_VHT_RX_STBC},
    };
    set_station_cap_flags(entry, caps);
    entry->MaxRAmpduFactor = std::max<u8>(entry->MaxRAmpduFactor, (info & VHT_CAP_MAX_AMPDU) >> 23);
    entry->MaxMpduLen = info & VHT_CAP_MAX_MPDU;
}
