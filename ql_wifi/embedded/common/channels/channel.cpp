#include "ql_wifi/embedded/common/channels/channel.h"

#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/channel_tables.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <cstring>

// CommonCfg.CountryRegion and CountryRegionABand contain a region's number in bits 0 to 6. Bit 7 is never set.
static constexpr u8 REGION_NUMBER_MASK = 0x7F;

using ChannelSpan = std::span<const CHANNEL_ENTRY>;

static ChannelSpan channels_of(const VSMP_ADAPTER *pAd) { return {pAd->ChannelList, pAd->ChannelListNum}; }

static const CHANNEL_ENTRY *find_in_channel_list(ChannelSpan list, s32 channel)
{
    for (const CHANNEL_ENTRY &entry : list)
        if (entry.Channel == channel)
            return &entry;
    return nullptr;
}

// --- secondary channels of 40 MHz -----------------------------------------------------------------------------------
static u8 secondary_channel_offset_5g(u8 channel) // on 5 GHz, the pairs of 20 MHz channels are fixed
{
    constexpr u8 lower_halves[] = {36, 44, 52, 60, 100, 108, 116, 124, 132, 140, 149, 157};
    for (u8 lower : lower_halves) {
        if (channel == lower)
            return EXT_CHA_ABOVE;
        if (channel == lower + 4)
            return EXT_CHA_BELOW;
    }
    return EXT_CHA_NONE;
}

static bool has_secondary_channel(ChannelSpan list, u8 channel, u8 ext_cha)
{
    return find_in_channel_list(list, ext_cha == EXT_CHA_ABOVE ? channel + 4 : channel - 4);
}

static bool allows_40_mhz(ChannelSpan list, u8 channel)
{
    if (is_5g_channel(channel))
        return secondary_channel_offset_5g(channel) != EXT_CHA_NONE;
    return channel != LAST_2G_CHANNEL &&
           (has_secondary_channel(list, channel, EXT_CHA_ABOVE) || has_secondary_channel(list, channel, EXT_CHA_BELOW));
}

bool ExtChCheck(const VSMP_ADAPTER *pAd, u8 channel, u8 ext_cha)
{
    return has_secondary_channel(channels_of(pAd), channel, ext_cha);
}
bool N_ChannelGroupCheck(const VSMP_ADAPTER *pAd, u8 channel) { return allows_40_mhz(channels_of(pAd), channel); }

u8 choose_secondary_channel_offset(const VSMP_ADAPTER *pAd, u8 channel, u8 ext_cha)
{
    const ChannelSpan list = channels_of(pAd);
    if (is_5g_channel(channel)) {
        const u8 side = secondary_channel_offset_5g(channel);
        return side != EXT_CHA_NONE && has_secondary_channel(list, channel, side) ? side : u8(EXT_CHA_NONE);
    }
    if (channel == LAST_2G_CHANNEL)
        return EXT_CHA_NONE;
    const u8 wished = ext_cha == EXT_CHA_BELOW ? EXT_CHA_BELOW : EXT_CHA_ABOVE;
    const u8 other = wished == EXT_CHA_BELOW ? EXT_CHA_ABOVE : EXT_CHA_BELOW;
    if (has_secondary_channel(list, channel, wished))
        return wished;
    return has_secondary_channel(list, channel, other) ? other : u8(EXT_CHA_NONE);
}

void N_ChannelCheck(VSMP_ADAPTER *pAd, u8 phy_mode, u8 channel)
{
    if (!(phy_mode & (WMODE_GN | WMODE_AN)))
        return;
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || wdev->PhyMode != phy_mode || wdev->channel != channel)
            continue;
        u8 side = EXT_CHA_NONE;
        if (wlan_operate_get_ht_bw(wdev) == HT_BW_40M)
            side = choose_secondary_channel_offset(pAd, channel, wlan_operate_get_ext_cha(wdev));
        wlan_operate_set_ht_bw(wdev, side == EXT_CHA_NONE ? HT_BW_20M : HT_BW_40M);
        wlan_operate_set_ext_cha(wdev, side);
    }
}

u8 centre_of_40_mhz(u8 channel, u8 ext_cha)
{
    if (ext_cha == EXT_CHA_ABOVE)
        return u8(channel + 2);
    return u8(channel == LAST_2G_CHANNEL ? 13 : channel - 2);
}

void N_SetCenCh(VSMP_ADAPTER *pAd, u8 channel, u8 ht_bw)
{
    pAd->CommonCfg.CentralChannel = ht_bw == HT_BW_40M ? centre_of_40_mhz(channel, HcGetExtCha(pAd, channel)) : channel;
}

void Handle_BSS_Width_Trigger_Events(VSMP_ADAPTER *pAd, u8 channel)
{
    constexpr u8 rounds = 31;
    if (!pAd->CommonCfg.bBssCoexEnable || HcGetBwByRf(pAd, RF_CAP_2G) == BW_20 || is_5g_channel(channel))
        return;
    LOG(LOG_MGMT, LOG_TRACE, "Rcv BSS Width Trigger Event: 40Mhz --> 20Mhz \n");
    pAd->CoexFallbackTo20 = TRUE;
    VSMP_GetCurrentSystemTime(&pAd->CoexFallbackTime);
    pAd->DetectOverlappingPeriodicRound = rounds;
    start_40mhz_restore_timer(pAd);
    for (WDEV *wdev : pAd->wdev_list) {
        // A client link uses the width of its root access point.
        if (!wdev || wdev->channel != channel || wdev->wdev_type == WDEV_TYPE_APCLI)
            continue;
        if (wlan_operate_get_ht_bw(wdev) == HT_BW_20M && wlan_operate_get_ext_cha(wdev) == EXT_CHA_NONE)
            // The interface already uses 20 MHz. Without this test, each beacon of the neighbouring access point would
            // update our beacon again.
            continue;
        wlan_operate_set_ht_bw(wdev, HT_BW_20M);
        wlan_operate_set_ext_cha(wdev, EXT_CHA_NONE);
        if (wdev->wdev_type == WDEV_TYPE_AP)
            UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
    }
}

u8 channel_on_air(const VSMP_ADAPTER *pAd, u8 channel)
{
    const DOT11_H &move = pAd->Dot11_H;
    const bool moves = is_5g_channel(channel) && pAd->CommonCfg.IEEE80211H && move.RDMode == RD_SWITCHING_MODE;
    return moves && move.OrgCh ? move.OrgCh : channel;
}

// --- the channel list -----------------------------------------------------------------------------------------------
// A new channel list. It is built separately and then copied in one step, because tasklets read ChannelList at any
// time.
struct NewChannelList {
    CHANNEL_ENTRY entry[MAX_CHANNEL_ENTRIES];
    u8 num;
};

bool is_dfs_channel(u8 channel) { return (channel >= 52 && channel <= 64) || (channel >= 100 && channel <= 144); }

static void add_channel(VSMP_ADAPTER *pAd, NewChannelList &list, u8 channel, u32 flags)
{
    constexpr u8 max_power = 30;
    if (list.num == MAX_CHANNEL_ENTRIES)
        return;
    CHANNEL_ENTRY &entry = list.entry[list.num++];
    if (const CHANNEL_ENTRY *power = find_in_channel_list(pAd->TxPower, channel))
        entry = *power;
    entry.Channel = channel;
    entry.MaxTxPwr = max_power;
    entry.Flags = flags;
    if (allows_40_mhz({list.entry, list.num}, channel))
        entry.Flags |= CHANNEL_40M_CAP;
    if (!is_5g_channel(channel))
        return;
    if (vht80_channel_group(pAd, channel))
        entry.Flags |= CHANNEL_80M_CAP;
    if (vht160_channel_group(pAd, channel))
        entry.Flags |= CHANNEL_160M_CAP;
    entry.DfsReq = is_dfs_channel(channel);
}

static void add_2g_channels(VSMP_ADAPTER *pAd, NewChannelList &list)
{
    const CH_DESC *region = channels_of_region_2g(pAd->CommonCfg.CountryRegion & REGION_NUMBER_MASK);
    if (!region) {
        LOG(LOG_MGMT, LOG_ERROR, "CountryRegion=%d not support", pAd->CommonCfg.CountryRegion);
        return;
    }
    pAd->pChDesc2G = region;
    for (const CH_DESC *desc = region; desc->FirstChannel; desc++)
        for (u32 i = 0; i < desc->NumOfCh; i++)
            add_channel(pAd, list, u8(desc->FirstChannel + i), desc->ChannelProp);
}

static bool has_all_channels_of_block(ChannelSpan list, u8 centre, s32 reach)
{
    for (s32 channel = centre - reach; channel <= centre + reach; channel += 4)
        if (!find_in_channel_list(list, channel))
            return false;
    return true;
}

// Clears the flag for 40, 80 or 160 MHz if the region does not allow all 20 MHz channels that such a wide channel
// covers.
static void clear_incomplete_widths(std::span<CHANNEL_ENTRY> list)
{
    constexpr s32 reach_of_80 = 6, reach_of_160 = 14;
    for (CHANNEL_ENTRY &entry : list) {
        if (!has_secondary_channel(list, entry.Channel, secondary_channel_offset_5g(entry.Channel)))
            entry.Flags &= ~u32(CHANNEL_40M_CAP);
        if (!has_all_channels_of_block(list, vht_cent_ch_freq(entry.Channel, VHT_BW_80M), reach_of_80))
            entry.Flags &= ~u32(CHANNEL_80M_CAP);
        if (!has_all_channels_of_block(list, vht_cent_ch_freq(entry.Channel, VHT_BW_160M), reach_of_160))
            entry.Flags &= ~u32(CHANNEL_160M_CAP);
    }
}

static void add_5g_channels(VSMP_ADAPTER *pAd, NewChannelList &list)
{
    const u8 first = list.num;
    const CH_DESC *region = channels_of_region_5g(pAd->CommonCfg.CountryRegionABand & REGION_NUMBER_MASK);
    if (!region) {
        LOG(LOG_MGMT, LOG_ERROR, "CountryRegionABand=%d not support", pAd->CommonCfg.CountryRegionABand);
        return;
    }
    pAd->pChDesc5G = region;
    const bool spare_weather_radar = pAd->CommonCfg.IEEE80211H && pAd->CommonCfg.RDRegion == RD_REGION_FCC;
    for (const CH_DESC *desc = region; desc->FirstChannel; desc++)
        for (u32 i = 0; i < desc->NumOfCh; i++) {
            const u8 channel = u8(desc->FirstChannel + 4 * i);
            if (!spare_weather_radar || channel < 120 || channel > 128)
                add_channel(pAd, list, channel, desc->ChannelProp);
        }
    clear_incomplete_widths(std::span(list.entry).subspan(first, list.num - first));
}

static void replace_channel_list(VSMP_ADAPTER *pAd, const NewChannelList &list, u8 num_2g)
{
    BhOff no_readers;
    DfsSaveNonOccupancy(pAd);
    os_move_mem(pAd->ChannelList, list.entry, sizeof list.entry);
    pAd->ChannelListNum = list.num;
    pAd->ChannelListNum2G = num_2g;
    pAd->ChannelListEnd5G = list.num > num_2g ? list.num : 0;
    DfsRecoverNonOccupancy(pAd);
}

void BuildChannelList(VSMP_ADAPTER *pAd)
{
    NewChannelList list;
    os_zero_mem(&list, sizeof list);
    if (HcIsRfRun(pAd, RF_CAP_2G))
        add_2g_channels(pAd, list);
    const u8 num_2g = list.num;
    if (HcIsRfRun(pAd, RF_CAP_5G))
        add_5g_channels(pAd, list);
    replace_channel_list(pAd, list, num_2g);

    LOG(LOG_MGMT, LOG_OFF, "CountryCode(2.4G/5G)=%d/%d, RFIC=%d, PHY mode(2.4G/5G)=%d/%d, support %d channels\n",
        pAd->CommonCfg.CountryRegion, pAd->CommonCfg.CountryRegionABand, pAd->RfIcType,
        HcGetPhyModeByRf(pAd, RF_CAP_2G), HcGetPhyModeByRf(pAd, RF_CAP_5G), list.num);
    LOG(LOG_MGMT, LOG_TRACE, "SupportedChannelList:\n");
    for (const CHANNEL_ENTRY &entry : channels_of(pAd))
        LOG(LOG_MGMT, LOG_TRACE, "\tChannel # %d: Pwr0/1 = %d/%d, Flags = %x\n ", entry.Channel, entry.Power,
            entry.Power2, entry.Flags);
}

const CHANNEL_ENTRY *find_channel_entry(const VSMP_ADAPTER *pAd, u8 channel)
{
    return find_in_channel_list(channels_of(pAd), channel);
}
bool IsChannelInList(const VSMP_ADAPTER *pAd, u8 channel) { return find_channel_entry(pAd, channel); }
u8 FirstChannel(const VSMP_ADAPTER *pAd) { return pAd->ChannelList[0].Channel; }

u8 NextChannel(const VSMP_ADAPTER *pAd, u8 channel)
{
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, channel), *end = pAd->ChannelList + pAd->ChannelListNum;
    if (!entry || ++entry == end)
        return 0;
    const bool only_2g = pAd->ScanCtrl.ScanType == SCAN_2040_BSS_COEXIST;
    return only_2g && is_5g_channel(entry->Channel) ? 0 : entry->Channel;
}

u8 GetFirstChByPhyMode(const VSMP_ADAPTER *pAd, u8 phy_mode)
{
    const u32 first = phy_mode & WMODE_2G ? 0 : pAd->ChannelListNum2G;
    return first < pAd->ChannelListNum ? pAd->ChannelList[first].Channel : 0;
}

u8 GetCuntryMaxTxPwr(const VSMP_ADAPTER *pAd, const WDEV *, u8, u8 channel)
{
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, channel);
    return entry ? entry->MaxTxPwr : 255;
}

// --- countries and frequencies --------------------------------------------------------------------------------------
u8 GetCountryRegionFromCountryCode(const VSMP_ADAPTER *pAd)
{
    for (const COUNTRY_PROP &country : CountryProp)
        if (std::memcmp(country.Code, pAd->CommonCfg.CountryCode, 2) == 0)
            return country.Domain;
    return RD_REGION_CE; // default for countries without a row
}

void VSMP_MapChannelID2KHZ(u8 channel, u32 *khz)
{
    *khz = 2412000;
    for (const CH_HZ_ID &row : CH_HZ_ID_MAP)
        if (row.Channel == channel)
            *khz = row.Mhz * 1000u;
}
