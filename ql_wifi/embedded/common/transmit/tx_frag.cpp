// Sends a data frame that is longer than the fragmentation threshold as several fragments. Each fragment has its own
// 802.11 header.
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/transmit/air_time.h"
#include "ql_wifi/embedded/common/transmit/ct_send.h"
#include "ql_wifi/embedded/common/transmit/tx_header.h"
#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

#include <algorithm>

namespace {

constexpr u32 FCS_LEN = 4;
constexpr u8 FC1_MORE_FRAGMENTS = 0x04;

u32 cipher_overhead(u32 cipher)
{
    return cipher & CIPHER_NONE ? 0 : cipher & CIPHER_WEP ? 8 : cipher & CIPHER_TKIP ? 12 : 16;
}

// Appends the TKIP MIC before the frame is fragmented, because the chip computes the MIC only for whole frames. False:
// no memory, and the packet was freed.
bool append_tkip_mic(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    constexpr u32 to_supplicant = 16, to_authenticator = 24; // offsets of the MIC keys in the temporal key
    const u32 header_len = u32(pTxBlk->pSrcBufData - pTxBlk->pSrcBufHeader);
    NDIS_PACKET *pkt = duplicate_pkt_with_TKIP_MIC(pAd, pTxBlk->cur_pkt);
    if (!pkt)
        return false;
    const u8 *mic_key = pTxBlk->pKey + (pTxBlk->blk_flags & TXBLK_F_APCLI_PEER ? to_authenticator : to_supplicant);
    const MIC_ENGINE mic = VSMPCalculateMICValue(pAd, pkt, pTxBlk->pLlcSnap, mic_key, pTxBlk->wdev_idx);
    os_move_mem(kern::packet_put(pkt, TKIP_MIC_LEN), mic.MIC, TKIP_MIC_LEN);
    pTxBlk->cur_pkt = pkt;
    pTxBlk->pSrcBufHeader = pkt->data;
    pTxBlk->pSrcBufData = pkt->data + header_len;
    pTxBlk->SrcBufLen = pkt->len - header_len;
    return true;
}

// Computes the Duration field of a fragment: the time for which the channel stays reserved after the fragment.
struct FragmentDurations {
    VSMP_ADAPTER *pAd;
    u8 rate;
    u32 sifs, ack, overhead, longest;

    u16 of(u32 next_len) const // next_len 0: the fragment is the last one
    {
        if (!next_len)
            return u16(ack + sifs);
        return u16(3 * sifs + 2 * ack + VSMPCalcDuration(pAd, rate, std::min(next_len, longest) + overhead));
    }
};

FragmentDurations make_fragment_durations(VSMP_ADAPTER *pAd, const TX_BLK *pTxBlk, u32 longest)
{
    constexpr u32 ack_len = 14;
    const u8 rate = legacy_rate_index(*pTxBlk->pTxRate);
    const u8 ack_rate = rate < RATE_IDX_NUM ? pAd->ExpectedACKRate[HcGetBandByWdev(pTxBlk->wdev)][rate] : rate;
    return {.pAd = pAd,
            .rate = rate,
            .sifs = is_5g_channel(pTxBlk->wdev->channel) ? 16u : 10u,
            .ack = VSMPCalcDuration(pAd, ack_rate, ack_len),
            .overhead = cipher_overhead(pTxBlk->blk_cipher),
            .longest = longest};
}

void send_fragments(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    const u32 longest = wlan_operate_get_frag_thld(pTxBlk->wdev);
    const FragmentDurations duration = make_fragment_durations(pAd, pTxBlk, longest);
    auto *header = reinterpret_cast<FrameHeader *>(pTxBlk->wifi_hdr);
    u32 left = pTxBlk->SrcBufLen;
    for (u8 place = FRAG_FIRST; left; place = FRAG_MIDDLE) {
        const u32 overhead = pTxBlk->MpduHeaderLen + FCS_LEN, len = std::min(left, longest - overhead);
        left -= len;
        const bool last = !left;
        // Only the first fragment contains the LLC/SNAP header.
        const u32 next_overhead = pTxBlk->wifi_hdr_len + FCS_LEN;
        header->duration = duration.of(last ? 0 : left + next_overhead);
        header->fc1 = u8(last ? header->fc1 & ~FC1_MORE_FRAGMENTS : header->fc1 | FC1_MORE_FRAGMENTS);
        pTxBlk->frag_pos = !last ? place : place == FRAG_FIRST ? u8(FRAG_NONE) : u8(FRAG_LAST);
        pTxBlk->SrcBufLen = len;
        CutThroughPktTx(pAd, pTxBlk); // frees the packet after the last fragment
        if (!pTxBlk->has_token) {     // this fragment was dropped, and without it the others are useless
            if (!last)
                VSMPFreeNdisPacket(pAd, pTxBlk->cur_pkt);
            return;
        }

        pTxBlk->pSrcBufData += len;
        pTxBlk->MpduHeaderLen = pTxBlk->wifi_hdr_len;
        header->sequence = u16(header->sequence + 1);
    }
}

} // namespace

void APFragmentFrameTx(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    if (!VSMP_FillTxBlkInfo(pAd, pTxBlk)) {
        count_tx_drop(pTxBlk);
        LOG(LOG_TX, LOG_TRACE, "<--%s(%d): ##########Fail#########\n", __func__, __LINE__);
        return;
    }
    select_tx_key(pTxBlk);
    build_tx_header(pAd, pTxBlk);
    LOG(LOG_TX, LOG_INFO, "%s(): Before Frag, pTxBlk->MpduHeaderLen=%d, wifi_hdr_len=%d, HdrPadLen=%d, hw_rsv_len=%d\n",
        __func__, pTxBlk->MpduHeaderLen, pTxBlk->wifi_hdr_len, pTxBlk->HdrPadLen, pTxBlk->hw_rsv_len);
    if (pTxBlk->blk_cipher & CIPHER_TKIP && !append_tkip_mic(pAd, pTxBlk)) {
        count_tx_drop(pTxBlk);
        return;
    }
    u8 dest[ADDR_LEN];
    os_move_mem(dest, pTxBlk->pSrcBufHeader, ADDR_LEN);
    send_fragments(pAd, pTxBlk);
    count_tx_frame_or_drop(pAd, pTxBlk, dest);
}
