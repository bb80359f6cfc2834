#include "ql_wifi/embedded/common/modes/vht.h"

#include "ql_wifi/embedded/common/modes/mlme_rates.h"

#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/transmit/air_time.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

#include <iterator>

const char *VhtBw2Str(u8 vht_bw)
{
    constexpr const char *names[] = {"20/40", "80", "160", "80+80"};
    return vht_bw < std::size(names) ? names[vht_bw] : "invalid";
}

// --- blocks of 80 and 160 MHz ---------------------------------------------------------------------------------------
static constexpr CHANNEL_BLOCK k80MHz[] = {{36, 48, 42},    {52, 64, 58},    {100, 112, 106},
                                           {116, 128, 122}, {132, 144, 138}, {149, 161, 155}};
static constexpr CHANNEL_BLOCK k160MHz[] = {{36, 64, 50}, {100, 128, 114}};

std::span<const CHANNEL_BLOCK> get_ch_array(u8 width)
{
    if (width == BLOCK_160)
        return k160MHz;
    return width == BLOCK_80 ? std::span(k80MHz) : std::span<const CHANNEL_BLOCK>{};
}

static const CHANNEL_BLOCK *find_channel_block(u8 channel, u8 width)
{
    for (const CHANNEL_BLOCK &block : get_ch_array(width))
        if (channel >= block.first && channel <= block.last)
            return &block;
    return nullptr;
}

u8 vht_cent_ch_freq(u8 channel, u8 vht_bw)
{
    if (vht_bw == VHT_BW_20_40M)
        return channel;
    const CHANNEL_BLOCK *block = find_channel_block(channel, vht_bw == VHT_BW_160M ? BLOCK_160 : BLOCK_80);
    return block ? block->centre : channel;
}

VHT_BLOCKS vht_width_and_centres(u8 channel, u8 vht_bw, u8 centre2)
{
    if (vht_bw == VHT_BW_20_40M)
        return {};
    const u8 own = vht_cent_ch_freq(channel, VHT_BW_80M), whole = vht_cent_ch_freq(channel, VHT_BW_160M);
    const bool split = vht_bw == VHT_BW_80P80M, side_by_side = own + centre2 == 2 * whole;
    if (vht_bw == VHT_BW_160M || (split && side_by_side))
        return {1, own, whole};
    return {1, own, split ? centre2 : u8(0)};
}

bool vht80_channel_group(const VSMP_ADAPTER *pAd, u8 channel)
{
    // Some regions don't allow channel 144, and so have no 80 MHz block with the centre 138 (channels 132 to 144).
    constexpr u8 region_number = 0x7F, centre_of_last = 138;
    const CHANNEL_BLOCK *block = find_channel_block(channel, BLOCK_80);
    if (!block || block->centre != centre_of_last)
        return block;
    const u8 region = pAd->CommonCfg.CountryRegionABand & region_number;
    const u8 domain = GetCountryRegionFromCountryCode(pAd);
    const bool closed = (region >= 2 && region <= 4) || domain == RD_REGION_CE || domain == RD_REGION_JAP;
    return !closed;
}

bool vht160_channel_group(const VSMP_ADAPTER *, u8 channel) { return find_channel_block(channel, BLOCK_160); }

static u8 primary_index_in_block(u8 centre, u8 primary, u8 width)
{
    if (centre == primary)
        return 0;
    for (const CHANNEL_BLOCK &block : get_ch_array(width)) {
        if (block.centre != centre)
            continue;
        if (primary == block.last)
            return 3;
        if (primary == block.first)
            return 0;
        return centre < primary ? 2 : 1;
    }
    return 0;
}

u8 vht_prim_ch_idx(u8 centre, u8 primary, u8 width)
{
    const u8 idx = primary_index_in_block(centre, primary, width);
    LOG(LOG_MGMT, LOG_TRACE, "%s():(VhtCentCh=%d, PrimCh=%d) =>BbpChIdx=%d", __func__, centre, primary, idx);
    return idx;
}

// --- settings -------------------------------------------------------------------------------------------------------
bool SetCommonVHT(VSMP_ADAPTER *pAd, WDEV *wdev, u8 phy_mode, u8 channel)
{
    if (!(phy_mode & WMODE_AC))
        return false;
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    if (pAd->chipCap.txbf_support)
        ql_WrapSetVHTETxBFCap(pAd, wdev, cfg.ETxBfEnCond, &cfg.VhtCapability.Info);
    cfg.vht_cent_ch = vht_cent_ch_freq(channel, cfg.vht_bw);
    return true;
}

void vsmp_set_vht(VSMP_ADAPTER *pAd, DESIRED_HT_PHY_INFO *info)
{
    if (info->VhtEnable)
        info->vht_bw = pAd->CommonCfg.vht_bw <= VHT_BW_80P80M ? pAd->CommonCfg.vht_bw : u8(VHT_BW_20_40M);
}

u8 vht_bw_in_use(const WDEV *wdev)
{
    switch (wlan_operate_get_bw(wdev)) {
    case BW_80:
        return VHT_BW_80M;
    case BW_160:
        return VHT_BW_160M;
    case BW_8080:
        return VHT_BW_80P80M;
    default:
        return VHT_BW_20_40M;
    }
}

// --- sounding -------------------------------------------------------------------------------------------------------
struct VHT_NDPA {
    u8 FrameControl[2];
    le16 Duration;
    u8 Ra[ADDR_LEN], Ta[ADDR_LEN];
    u8 Token;     // bits 2 to 7: dialog token; bits 0 and 1 are reserved
    le16 StaInfo; // bits 0 to 11: AID. The other bits are 0, which requests single-user feedback
};
WIRE_SIZE(VHT_NDPA, 19);

void trigger_vht_ndpa(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    constexpr u16 sifs = 10, aid_bits = 0x0FFF;
    const u8 *ra = entry->Addr;
    VHT_NDPA ndpa{.FrameControl = {0x54, 0x00},
                  .Duration =
                      u16(sifs + VSMPCalcDuration(pAd, legacy_rate_index(entry->wdev->MgmtTxRate), sizeof ndpa)),
                  .Token = u8(entry->NdpaToken << 2),
                  .StaInfo = u16(entry->Aid & aid_bits)};
    os_move_mem(ndpa.Ra, ra, ADDR_LEN);
    os_move_mem(ndpa.Ta, entry->wdev->if_addr, ADDR_LEN);
    entry->NdpaToken = (entry->NdpaToken + 1) & 0x3F;

    LOG(LOG_MGMT, LOG_OFF, "Send VHT NDPA Frame to STA(%pM)", ra);
    hex_dump("VHT NDPA Frame", &ndpa, sizeof ndpa);
    MiniportMMRequest(pAd, 0, &ndpa, sizeof ndpa);
}
