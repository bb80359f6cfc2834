#include "ql_wifi/embedded/tx_rx/rx_fast_path.h"

#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/embedded/tx_rx/rx_indicate.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u32 RXD_PAD = 2;

constexpr u32 extract_field(u32 word, HwField field) { return (word & field.mask) >> __builtin_ctz(field.mask); }

// Frame control that the fast path accepts: QoS data from a station to its access point, without the More Fragments
// bit. The last fragment of a frame also lacks this bit, but kFastPathWord2 excludes it. Frames without QoS take the
// slow path: they belong to no block-ack session, but the chip reports TID 0 for them.
constexpr FastPathBits kFrameCtrl{0x078C, 0x0188};
constexpr u16 RETRY = 0x0800;

struct FastPathFrame {
    const RMAC_RXD *rxd;
    const le32 *vector; // the receive vector, valid only if the descriptor has group 3
    u8 *data;           // the 802.3 frame
    u32 len;
    MAC_TABLE_ENTRY *from;
    u8 tid;
    BARecEntry *agreement; // block-ack session of the frame's TID, or null
};

// True: the fast path can deliver the frame. An authorized station has sent it with its own address. In a block-ack
// session, it is the next frame in order, and without a session, it is no retransmission. Only *frame is changed.
// `rx_data.cpp` contains the same checks in full, for all other frames. The test
// `RxFastPath.FastAndSlowPathGiveTheSameResult` compares both paths.
inline bool parse_fast_path_frame(VSMP_ADAPTER *pAd, const NDIS_PACKET *pkt, FastPathFrame *frame)
{
    const auto *rxd = reinterpret_cast<const RMAC_RXD *>(pkt->data);
    const u32 word0 = rxd->word[0], word1 = rxd->word[1], word2 = rxd->word[2];
    const u32 groups = extract_field(word0, rxd::GroupValid), byte_cnt = extract_field(word0, rxd::RxByteCnt);
    const u32 head = rxd_len(groups) + (word1 & rxd::HdrOffset.mask ? RXD_PAD : 0);
    const u32 wcid = extract_field(word2, rxd::WlanIndex);
    if (byte_cnt > pkt->len || byte_cnt < head + ETH_HEADER_LEN || wcid >= MAX_LEN_OF_MAC_TABLE)
        return false;
    const RXD_HEADER *header = rxd_header(rxd);
    frame->vector = rxd_vector(rxd, groups)->word;
    frame->rxd = rxd;
    frame->data = pkt->data + head;
    frame->len = byte_cnt - head;
    if (!kFrameCtrl.matches_word(header->frame_ctrl) || frame->data[0] & 1)
        return false;

    MAC_TABLE_ENTRY &from = pAd->MacTab.Content[wcid];
    frame->from = &from;
    if (from.EntryType != ENTRY_TYPE_STA_CLIENT || from.Sst != SST_ASSOC || !from.wdev || !from.wdev->if_dev ||
        !from.pMbss || !may_pass_port(pAd->MacTab.tr_entry[wcid], false) || pAd->ApCfg.CmAssocBlocked ||
        !same_address(from.Addr, frame->data + ADDR_LEN))
        return false;
    frame->tid = u8(extract_field(word2, rxd::TID));
    frame->agreement = find_rx_ba_session(pAd, from, frame->tid);
    return frame->agreement ? can_deliver_without_reordering(*frame->agreement, header->seq_ctrl >> 4)
                            : !(header->frame_ctrl & RETRY);
}

} // namespace

bool rx_run_fast_path(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    FastPathFrame frame;
    if (!parse_fast_path_frame(pAd, pkt, &frame))
        return false;
    MAC_TABLE_ENTRY &from = *frame.from;
    const u16 number = rxd_header(frame.rxd)->seq_ctrl >> 4;
    if (frame.agreement) {
        record_in_order_sequence_number(frame.agreement, number);
        pAd->MPDUInReceivedAMPDUCount++;
    } else {
        pAd->MacTab.tr_entry[from.wcid].cacheSn[frame.tid] = number;
    }
    count_rx_frame(pAd);
    pAd->ReceivedFragmentCount++;
    count_bss_rx(from.pMbss, frame.len);
    count_station_rx(&from, frame.len);
    from.IdleSeconds = 0;

    WDEV *wdev = from.wdev;
    VsmpOsPktInit(pkt, wdev->if_dev, frame.data, frame.len);
    packet_control_block(pkt).wcid = from.wcid;
    if (extract_field(frame.rxd->word[0], rxd::GroupValid) & RXD_GROUP_3) {
        from.LastRxRateWords[0] = frame.vector[0];
        from.LastRxRateWords[1] = frame.vector[1];
    }
    if (!same_address(frame.data, wdev->if_addr)) {
        Announce_or_Forward_802_3_Packet(pAd, pkt, u8(wdev->wdev_idx), pAd->OpMode);
        return true;
    }
    VsmpOsPktProtocolAssign(pkt);
    VsmpOsPktRcvHandle(pkt);
    return true;
}
