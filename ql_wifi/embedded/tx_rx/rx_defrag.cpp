#include "ql_wifi/embedded/tx_rx/rx_defrag.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

static constexpr u32 FRAME_LEN_MAX = 2346;
static constexpr u32 TRANSLATED_HEADER_LEN = 10; // length of the 802.11 header fields that an RXD_HEADER contains

u32 duplicate_detection_slot(const RX_BLK *pRxBlk) { return duplicate_detection_slot(pRxBlk->pHeader[0], pRxBlk->TID); }

static void discard_fragments(FRAG_FRAME &frame)
{
    frame.RxSize = 0;
    frame.Sequence = frame.LastFrag = 0;
}

FRAG_FRAME &select_fragment_buffer(VSMP_ADAPTER *pAd, u8 wcid)
{
    constexpr u32 shared_buffer = FRAG_FRAME_NUM - 1;
    if (wcid >= MAX_LEN_OF_TR_TABLE || !may_pass_port(pAd->MacTab.tr_entry[wcid], false))
        return pAd->FragFrame[shared_buffer];
    for (FRAG_FRAME &frame : std::span(pAd->FragFrame, shared_buffer))
        if (frame.wcid == wcid)
            return frame;
    return pAd->FragFrame[pAd->NextFragFrame % shared_buffer];
}

void discard_station_fragments(VSMP_ADAPTER *pAd, u8 wcid)
{
    BhOff guard;
    // A station may have fragments in two buffers: those from before its port opened are in the shared buffer.
    for (FRAG_FRAME &frame : pAd->FragFrame)
        if (frame.wcid == wcid)
            discard_fragments(frame);
}

static void start_reassembly(FRAG_FRAME &frame, const RX_BLK *pRxBlk)
{
    if (!frame.pFragPacket) {
        LOG(LOG_RX, LOG_INFO, "ERR: pAd->FragFrame.pFragPacket is NULL.\n");
        return;
    }
    const bool translated = pRxBlk->Flags & fRX_HDR_TRANS;
    const u8 *from = translated ? pRxBlk->pData : pRxBlk->pHeader;
    const u32 header_len = u32(pRxBlk->pData - from), size = header_len + pRxBlk->DataSize;
    if (size > FRAME_LEN_MAX) {
        discard_fragments(frame);
        LOG(LOG_RX, LOG_WARN, "Fragment frame is too large, it exeeds the maximum frame size.\n");
        return;
    }
    os_move_mem(frame.pFragPacket->data, from, size);
    if (translated) {
        os_move_mem(frame.Header, pRxBlk->pHeader, TRANSLATED_HEADER_LEN);
        os_move_mem(frame.Addr[0], pRxBlk->Addr1, ADDR_LEN);
        os_move_mem(frame.Addr[1], pRxBlk->Addr2, ADDR_LEN);
        os_move_mem(frame.Addr[2], pRxBlk->Addr3, ADDR_LEN);
    }
    frame.RxSize = size;
    frame.Sequence = pRxBlk->SN;
    frame.LastFrag = 0;
    frame.wcid = pRxBlk->wcid;
    frame.slot = u8(duplicate_detection_slot(pRxBlk));
    frame.is_protected = pRxBlk->pHeader[1] & FC1_PROTECTED;
    frame.Header802_3 = translated;
    frame.header_len = u8(header_len);
}

// True: the fragment has the same sender and TID as the frame in the buffer, and both are encrypted or both are not.
// False: the frame stays in the buffer, and waits for its own fragments.
static bool is_fragment_of(const FRAG_FRAME &frame, const RX_BLK *pRxBlk)
{
    return frame.wcid == pRxBlk->wcid && frame.slot == duplicate_detection_slot(pRxBlk) &&
           frame.is_protected == (pRxBlk->pHeader[1] & FC1_PROTECTED);
}

static bool append_fragment(FRAG_FRAME &frame, const RX_BLK *pRxBlk)
{
    if (!frame.RxSize || !is_fragment_of(frame, pRxBlk))
        return false;
    const bool other_frame = pRxBlk->SN != frame.Sequence;
    if (other_frame || pRxBlk->FN != frame.LastFrag + 1) {
        if (other_frame)
            discard_fragments(frame);
        LOG(LOG_RX, LOG_WARN, "Fragment is not the same sequence or out of fragment number order.\n");
        return false;
    }
    if (frame.RxSize + pRxBlk->DataSize > FRAME_LEN_MAX) {
        discard_fragments(frame);
        LOG(LOG_RX, LOG_WARN, "Fragment frame is too large, it exeeds the maximum frame size.\n");
        return false;
    }
    if (has_snap_header({pRxBlk->pData, pRxBlk->DataSize}, SNAP_802_1H)) {
        LOG(LOG_RX, LOG_WARN, "Find another LLC at Middle or End fragment(SN=%d, Frag=%d)\n", pRxBlk->SN, pRxBlk->FN);
        return false;
    }
    os_move_mem(frame.pFragPacket->data + frame.RxSize, pRxBlk->pData, pRxBlk->DataSize);
    frame.RxSize += pRxBlk->DataSize;
    frame.LastFrag = pRxBlk->FN;
    return true;
}

// Fills the RX_BLK for the reassembled frame, with the header and addresses of the first fragment.
static void fill_rx_blk_from_fragments(FRAG_FRAME &frame, RX_BLK *pRxBlk, NDIS_PACKET *whole)
{
    u8 *bytes = whole->data;
    const bool translated = frame.Header802_3;
    pRxBlk->pHeader = translated ? frame.Header : bytes;
    pRxBlk->Addr1 = translated ? frame.Addr[0] : bytes + 4;
    pRxBlk->Addr2 = translated ? frame.Addr[1] : bytes + 10;
    pRxBlk->Addr3 = translated ? frame.Addr[2] : bytes + 16;
    if (translated)
        pRxBlk->Flags |= fRX_HDR_TRANS;
    pRxBlk->pRxPacket = whole;
    pRxBlk->pData = bytes + frame.header_len;
    pRxBlk->DataSize = u16(frame.RxSize - frame.header_len);
    VsmpOsPktInit(whole, whole->dev, pRxBlk->pData, pRxBlk->DataSize);
}

void VSMPDeFragmentDataFrame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    constexpr u8 more_fragments = 0x04;
    FRAG_FRAME &frame = select_fragment_buffer(pAd, pRxBlk->wcid);
    bool complete = false;
    if (pRxBlk->FN == 0) {
        pAd->NextFragFrame += frame.wcid != pRxBlk->wcid;
        start_reassembly(frame, pRxBlk);
    } else {
        complete = append_fragment(frame, pRxBlk) && !(pRxBlk->pHeader[1] & more_fragments);
    }

    NDIS_PACKET *received = pRxBlk->pRxPacket;
    pRxBlk->pRxPacket = nullptr;
    if (complete) {
        NDIS_PACKET *fresh = VSMP_AllocateFragPacketBuffer(pAd, FRAG_FRAME_SIZE);
        if (fresh) {
            fill_rx_blk_from_fragments(frame, pRxBlk, frame.pFragPacket);
            frame.pFragPacket = fresh;
            pRxBlk->rmac_info = nullptr; // the descriptor is freed with the last fragment's packet
        }
        frame.RxSize = 0;
    }
    VSMPFreeNdisPacket(pAd, received);
}
