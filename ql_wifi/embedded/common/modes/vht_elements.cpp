#include "ql_wifi/embedded/common/modes/vht_elements.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/assoc_req.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

#include <algorithm>

// Number of streams at 160 and 80+80 MHz: each 80 MHz segment uses half of the chip's antenna paths.
static constexpr u8 STREAMS_AT_160 = 2;
static constexpr u8 MCS_MAP_NONE = 3;

static bool is_160_or_80p80(u8 vht_bw) { return vht_bw == VHT_BW_160M || vht_bw == VHT_BW_80P80M; }

// --- MCS maps: two bits for each stream -----------------------------------------------------------------------------
// returns an MCS map with "code" for the first "streams" streams; all others are marked as not supported
static u16 vht_mcs_map(u8 streams, u8 code)
{
    u16 map = 0xFFFF;
    for (u32 i = 0; i < streams; i++)
        map = u16((map & ~(3 << 2 * i)) | code << 2 * i);
    return map;
}
static bool mcs_map_has_stream(u16 map, u32 stream) { return (map >> 2 * (stream - 1) & 3) != MCS_MAP_NONE; }

static u16 max_vht_rate_mbps(bool wide, u8 code, u8 streams) // Mbit/s
{
    constexpr u16 rates[2][3][4] = {
        {{292, 585, 877, 1170}, {351, 702, 1053, 1404}, {390, 780, 1170, 1560}},
        {{585, 1170, 1579, 2340}, {702, 1404, 1755, 2808}, {780, 1560, 2106, 3120}},
    };
    return rates[wide][code][streams - 1];
}

// --- capabilities ---------------------------------------------------------------------------------------------------
static void add_beamforming_caps(const FrameContext &frame, u32 &info)
{
    VSMP_ADAPTER *pAd = frame.pAd;
    if (!pAd->chipCap.txbf_support)
        return;
    le32 radio = pAd->CommonCfg.VhtCapability.Info;
    const u32 condition = HcIsBfCapSupport(frame.wdev) ? pAd->CommonCfg.ETxBfEnCond : 0;
    ql_WrapSetVHTETxBFCap(pAd, frame.wdev, condition, &radio);
    info |= radio & VHT_CAP_TXBF;
}

static VHT_CAPABILITY own_vht_capability(const FrameContext &frame)
{
    const VSMP_ADAPTER *pAd = frame.pAd;
    const CHIP_CAP &chip = pAd->chipCap;
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    constexpr u32 receives_one = 1 << 8; // value of VHT_CAP_RX_STBC: one stream
    const u32 width_set = cfg.vht_bw == VHT_BW_160M ? 1 : cfg.vht_bw == VHT_BW_80P80M ? 2 : 0;
    u32 info = (chip.vht_max_mpdu_len & 3u) | width_set << 2 | (chip.vht_ampdu_exp & 7u) << 23 | VHT_CAP_HTC |
               VHT_CAP_RX_ANT_PATTERN | VHT_CAP_TX_ANT_PATTERN;
    if (cfg.vht_sgi)
        info |= width_set ? VHT_CAP_SGI80 | VHT_CAP_SGI160 : +VHT_CAP_SGI80;
    if (wlan_config_get_vht_ldpc(frame.wdev) && chip.phy_feature_flags & PHY_CAP_LDPC)
        info |= VHT_CAP_LDPC;
    if (wlan_config_get_vht_stbc(frame.wdev))
        info |= tx_path_num_of_wdev(pAd, frame.wdev) >= 2 ? VHT_CAP_TX_STBC | receives_one : receives_one;
    add_beamforming_caps(frame, info);

    VHT_CAPABILITY cap{.Info = info, .RxMcsMap = 0xFFFF, .TxMcsMap = 0xFFFF};
    const u8 rx = wlan_config_get_rx_stream(frame.wdev), tx = wlan_config_get_tx_stream(frame.wdev);
    const u8 rx_code = chip.vht_rx_mcs_max, tx_code = chip.vht_tx_mcs_max;
    if (rx_code < MCS_MAP_NONE && tx_code < MCS_MAP_NONE && rx >= 1 && rx <= 4 && tx >= 1 && tx <= 4) {
        cap.RxMcsMap = vht_mcs_map(rx, rx_code);
        cap.TxMcsMap = vht_mcs_map(tx, tx_code);
        cap.RxMaxRate = max_vht_rate_mbps(width_set != 0, rx_code, rx);
        cap.TxMaxRate = max_vht_rate_mbps(width_set != 0, tx_code, tx);
    }
    return cap;
}

static u16 limit_vht_mcs_map_at_160_mhz(u16 own, u16 peer, u8 own_streams, bool *single)
{
    own |= 0xFFF0; // no support for stream 3 and above
    if (mcs_map_has_stream(peer, 2) && std::min(own_streams, STREAMS_AT_160) != 1)
        return own;
    *single = true;
    return own | 0x000C;
}

// Limits our VHT capability for a station that supports 160 MHz. In each direction, two streams remain, or a single one
// if the station or our interface has only one. True: a single stream remains in at least one direction.
static bool adjust_vht_cap_ie(const WDEV *wdev, VHT_CAPABILITY &own, const VHT_CAPABILITY &peer)
{
    if (!(peer.Info & VHT_CAP_WIDTH_SET))
        return false;
    bool single = false;
    own.RxMcsMap = limit_vht_mcs_map_at_160_mhz(own.RxMcsMap, peer.RxMcsMap, wlan_config_get_rx_stream(wdev), &single);
    own.TxMcsMap = limit_vht_mcs_map_at_160_mhz(own.TxMcsMap, peer.TxMcsMap, wlan_config_get_tx_stream(wdev), &single);
    return single;
}

// --- operation ------------------------------------------------------------------------------------------------------
static VHT_OPERATION own_vht_operation(const FrameContext &frame, u8 vht_bw)
{
    // The second centre channel is read from the radio, because the settings may already contain the next channel.
    const u8 centre2 = channel_cfg_of_5g_radio(frame.pAd).ControlChannel2;
    const VHT_BLOCKS blocks = vht_width_and_centres(channel_on_air(frame.pAd, frame.channel), vht_bw, centre2);
    const u8 streams = wlan_config_get_rx_stream(frame.wdev);
    return {.Width = blocks.Width,
            .Centre0 = blocks.Centre0,
            .Centre1 = blocks.Centre1,
            .BasicMcsMap = vht_mcs_map(streams <= 4 ? streams : 0, 2)};
}

struct OPERATING_MODE {
    u8 Mode; // bits 0 and 1: channel width; from bit 4: number of streams - 1
};
WIRE_SIZE(OPERATING_MODE, 1);

static OPERATING_MODE own_operating_mode(const WDEV *wdev)
{
    const u8 vht_bw = vht_bw_in_use(wdev);
    u8 streams = wlan_config_get_rx_stream(wdev);
    u8 width = wlan_operate_get_ht_bw(wdev) == HT_BW_40M;
    if (vht_bw == VHT_BW_80M)
        width = 2;
    if (is_160_or_80p80(vht_bw)) {
        width = 3;
        streams = std::min(streams, STREAMS_AT_160);
    }
    return {u8(width | (streams ? streams - 1 : 0) << 4)};
}

// --- VHT elements of a frame ----------------------------------------------------------------------------------------
static bool needs_vht_elements(const FrameContext &frame, bool on_2g)
{
    return on_2g || (frame.wdev->PhyMode & WMODE_AC && is_5g_channel(frame.channel));
}

static bool is_vht_on_2g(const FrameContext &frame)
{
    return frame.pAd->CommonCfg.GBand256Qam && frame.pAd->chipCap.g_band_vht && frame.wdev->PhyMode & WMODE_GN &&
           frame.channel < LAST_2G_CHANNEL;
}

// Limits the streams in our capability to those that the chip has at 160 MHz, if the station supports this width. True:
// the response needs an Operating Mode Notification element.
static bool limit_streams_at_160_mhz(const FrameContext &frame, VHT_CAPABILITY &own)
{
    if (!frame.request || frame.request->VhtCapLen != sizeof own || !is_160_or_80p80(frame.pAd->CommonCfg.vht_bw) ||
        wlan_config_get_tx_stream(frame.wdev) <= STREAMS_AT_160)
        return false;
    VHT_CAPABILITY peer;
    os_move_mem(&peer, frame.request->VhtCap, sizeof peer);
    return adjust_vht_cap_ie(frame.wdev, own, peer);
}

static bool operates_at_40_mhz(const WDEV *wdev)
{
    return wlan_operate_get_vht_bw(wdev) == VHT_BW_20_40M && wlan_operate_get_ht_bw(wdev) == HT_BW_40M;
}

u32 build_vht_ies(const FrameContext &frame, std::span<u8> room)
{
    const bool on_2g = is_vht_on_2g(frame);
    if (!needs_vht_elements(frame, on_2g))
        return 0;

    const bool answers = frame.kind == FrameKind::AssocRsp || frame.kind == FrameKind::ReassocRsp;
    const bool asks = frame.kind == FrameKind::AssocReq || frame.kind == FrameKind::ReassocReq;
    VHT_CAPABILITY cap = own_vht_capability(frame);
    const bool tell_mode = answers ? limit_streams_at_160_mhz(frame, cap) : asks && operates_at_40_mhz(frame.wdev);

    u32 length = append_information_element(room, IE_VHT_CAP, cap);
    if (length == 0)
        return 0;
    if (answers || frame.kind == FrameKind::ProbeRsp || frame.kind == FrameKind::Beacon)
        length +=
            append_information_element(room.subspan(length), IE_VHT_OPERATION,
                                       own_vht_operation(frame, on_2g ? u8(VHT_BW_20_40M) : vht_bw_in_use(frame.wdev)));
    if (tell_mode)
        length += append_information_element(room.subspan(length), IE_OPERATING_MODE, own_operating_mode(frame.wdev));
    return length;
}

u32 build_vht_txpwr_envelope(VSMP_ADAPTER *, const WDEV *wdev, std::span<u8> body)
{
    constexpr u8 power = 30; // units of 0.5 dBm
    const u8 vht_bw = vht_bw_in_use(wdev);
    // Index of the last power value. The element has a value for each channel width up to the width of the interface.
    u8 last = wlan_operate_get_ht_bw(wdev) == HT_BW_40M;
    if (vht_bw != VHT_BW_20_40M)
        last = is_160_or_80p80(vht_bw) ? 3 : 2;
    const u32 length = last + 2u;
    if (body.size() < length)
        return 0;
    body[0] = last;
    os_fill_mem(&body[1], last + 1u, power);
    return length;
}

u8 check_vht_op_bw(const VHT_OPERATION *op)
{
    if (op->Width == 2 || op->Width == 3)
        return op->Width;
    if (op->Width != 1)
        return VHT_BW_20_40M;
    if (op->Centre1 == 0)
        return VHT_BW_80M;
    const s32 apart = op->Centre0 > op->Centre1 ? op->Centre0 - op->Centre1 : op->Centre1 - op->Centre0;
    if (apart == 8)
        return VHT_BW_160M;
    return apart > 16 ? VHT_BW_80P80M : VHT_BW_20_40M;
}

u8 announced_bw(const HT_OPERATION *ht, const VHT_OPERATION *vht_or_null)
{
    const u8 vht_bw = vht_or_null ? check_vht_op_bw(vht_or_null) : u8(VHT_BW_20_40M);
    if (vht_bw != VHT_BW_20_40M)
        return vht_bw == VHT_BW_80M ? BW_80 : BW_160;
    return ht->Info1 & HT_OP_STA_WIDTH && ht->Info1 & HT_OP_OFFSET ? BW_40 : BW_20;
}
