#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"

#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/hw_ctrl/resources/rx_tracking.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mac/tmr.h"
#include "ql_wifi/mac/tx_status.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/test_mode/ate_tx.h"

namespace {

constexpr u32 ETH_HEADER_LEN = 14;
constexpr u32 RXD_PAD = 2;
constexpr u8 FC_KIND = 0xFC, FC_TYPE = 0x0C, FC_TYPE_CTRL = 0x04; // frame control, first byte
constexpr u8 FC_AUTH = 0xB0, FC_BAR = 0x84, FC_PS_POLL = 0xA4, FC_QOS_DATA = 0x88;
constexpr u8 FC_TO_DS = 0x01, FC_FROM_DS = 0x02, FC_BOTH_DS = FC_TO_DS | FC_FROM_DS; // frame control, second byte

std::span<const u8> bytes_of(const NDIS_PACKET *pkt) { return {pkt->data, pkt->len}; }

// --- reports of the chip ---------------------------------------------------------------------------------

u16 mark_no_frame(RX_BLK *pRxBlk)
{
    pRxBlk->DataSize = 0;
    pRxBlk->NoFrame = 1;
    return 0;
}

// Returns the entries of a report. If the length of the report doesn't match their number, none are returned.
template <class Entry>
std::span<const Entry> checked_report_entries(std::span<const u8> report, const char *mismatch)
{
    const auto *head = reinterpret_cast<const RMAC_RXD *>(report.data());
    const u32 num = field_get(head->word, rxd::ReportNum), len = field_get(head->word, rxd::RxByteCnt);
    if (len != num * sizeof(Entry) + sizeof(le32) || len > report.size()) {
        LOG(LOG_RX, LOG_ERROR, mismatch);
        return {};
    }
    return {reinterpret_cast<const Entry *>(report.data() + sizeof(le32)), num};
}

struct TokenReport {
    u32 num, len;
    const u8 *ids;

    u16 token_at(u32 i) const { return u16(ids[2 * i] | ids[2 * i + 1] << 8); }
    bool has_length(u32 expected, std::span<const u8> event) const
    {
        if (len == expected && len <= event.size())
            return true;
        LOG(LOG_RX, LOG_ERROR, "tokenCnt(%d) and rxByteCnt(%d) mismatch!\n", num, len);
        return false;
    }
};
constexpr u32 TOKENS_OFFSET = 8;

[[gnu::noinline]] void log_unknown_tx_token(VSMP_ADAPTER *pAd, u16 token, std::span<const u8> event)
{
    u8 type;
    cut_through_tx_deq(pAd->PktTokenCtrl, token, &type); // this call logs what is wrong with the token
    LOG(LOG_RX, LOG_ERROR, "%s: Get a token_id[%d] = 0x%x but PktPtr is NULL!\n", "tx_free_event_handler", token,
        token);
    hex_dump("EventTxFreeNotifyHandlerNullPktPtrFrame", event.data(), event.size());
}

inline void free_tx_token_and_packet(VSMP_ADAPTER *pAd, CT_TOKEN_LIST &list, u16 token, u32 now,
                                     std::span<const u8> event)
{
    if (token >= CT_TOKEN_NUM || !list.PktToken[token].pkt)
        return log_unknown_tx_token(pAd, token, event);
    u32 &mark = list.PktToken[token].mark_time;
    LOG(LOG_RX, LOG_TRACE, "%s: tx time token_id[%d] = %ld %ld %ld OS_HZ=%d\n", "tx_free_event_handler", token, mark,
        now, now - mark, OS_HZ);
    mark = now;
    NDIS_PACKET *pkt = release_token(pAd, list, token);
    list.TxFramesByWcid[packet_control_block(pkt).wcid]--;
    if (ate_running(pAd))
        QL_ATETxControl(pAd, 0xFF, pkt);
    VSMPFreeNdisPacket(pAd, pkt);
}

void handle_tx_free_report(VSMP_ADAPTER *pAd, const TokenReport &report, std::span<const u8> event)
{
    if (!report.has_length(TOKENS_OFFSET + 2 * report.num, event)) {
        hex_dump("TxFreeNotifyEventMisMatchFrame", event.data(), event.size());
        return;
    }
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (!is_tx_token_list_ready(ctrl))
        return;

    // The chip may still return tokens of frames that were sent before cut-through mode was switched off.
    if (!(cut_through_get_mode(&ctrl->CtMode) & CT_MODE_TX))
        LOG(LOG_RX, LOG_WARN, "%s(): CUT_THROUGH_TX_ENABL is FALSE but receive TxFreeEventNotify!\n",
            "QLFillRxBlkAndPacketProcess");
    CT_TOKEN_LIST &list = *ctrl->TxTokenQue.list;
    list.TotalTxTokenEventNum++;
    list.TotalTxTokenNum += report.num;
    u32 now;
    VSMP_GetCurrentSystemTime(&now);
    BhOff guard;
    for (u32 i = 0; i < report.num; i++)
        free_tx_token_and_packet(pAd, list, report.token_at(i), now, event);
    wake_devices_when_tokens_are_free(ctrl);
}

void log_rx_order_report(VSMP_ADAPTER *pAd, const TokenReport &report, std::span<const u8> event)
{
    if (!report.has_length(4 * (report.num + 2), event)) {
        hex_dump("EventRxOrderNotifyNotifyHandler_RawData", event.data(), event.size());
        return;
    }
    if (!pAd->RxRing[0].CutThroughRx) {
        LOG(LOG_RX, LOG_ERROR, "%s(): CutThrough Rx is disabled but still get RxReorderNotify!\n",
            "tx_free_event_handler");
        ASSERT(FALSE);
        return;
    }
    for (u32 i = 0; i < report.num; i++)
        LOG(LOG_RX, LOG_TRACE, "%s: token_id[%d] = 0x%x\n", "tx_free_event_handler", i, report.token_at(2 * i));
}

void handle_token_report(VSMP_ADAPTER *pAd, std::span<const u8> event)
{
    if (event.size() < TOKENS_OFFSET)
        return;
    const auto *head = reinterpret_cast<const RMAC_RXD *>(event.data());
    const TokenReport report{.num = field_get(head->word, rxd::TokenNum),
                             .len = field_get(head->word, rxd::RxByteCnt),
                             .ids = event.data() + TOKENS_OFFSET};
    const u32 kind = field_get(head->word, rxd::TokenReport);
    LOG(LOG_RX, LOG_INFO, "%s: DW0=0x%08x, rxByteCnt=%d,tokenCnt= %d, ReportType=%d\n", "tx_free_event_handler",
        u32(head->word[0]), report.len, report.num, kind);
    if (kind == TOKEN_REPORT_TX_FREE)
        handle_tx_free_report(pAd, report, event);
    else if (kind == TOKEN_REPORT_RX_ORDER)
        log_rx_order_report(pAd, report, event);
    else
        LOG(LOG_RX, LOG_ERROR, "Invalid type(%d)!\n", kind);
}

// --- frames ----------------------------------------------------------------------------------------------

// Returns how many bytes of the 802.11 header the driver reads.
u32 header_len(const u8 *frame)
{
    const u8 kind = frame[0] & FC_KIND;
    if ((kind & FC_TYPE) == FC_TYPE_CTRL)
        return kind == FC_BAR ? 20 : kind == FC_PS_POLL ? 16 : 10;
    u32 len = 24;
    if ((frame[1] & FC_BOTH_DS) == FC_BOTH_DS)
        len += ADDR_LEN;
    if ((frame[0] & FC_QOS_DATA) == FC_QOS_DATA)
        len += 2;
    return len;
}

void set_sequence_and_fragment_number(RX_BLK *pRxBlk, u16 seq_ctrl)
{
    pRxBlk->FN = seq_ctrl & 0xF;
    pRxBlk->SN = seq_ctrl >> 4;
}

const WDEV *find_receiving_interface(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    if (const MAC_TABLE_ENTRY *entry = pRxBlk->pEntry; entry && entry->wdev) [[likely]]
        return entry->wdev;
    const WDEV *wdev = WdevSearchByWcid(pAd, pRxBlk->wcid);
    return wdev ? wdev : WdevSearchByOmacIdx(pAd, pRxBlk->bss_idx);
}

bool fill_translated_header(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u32 groups)
{
    if (!(groups & RXD_GROUP_4) || pRxBlk->DataSize < ETH_HEADER_LEN)
        return false;
    const WDEV *wdev = find_receiving_interface(pAd, pRxBlk);
    if (!wdev)
        return false;

    const RXD_HEADER *header = rxd_header(pRxBlk->rmac_info);
    const u8 *dest = pRxBlk->pData, *source = dest + ADDR_LEN;
    pRxBlk->pHeader = reinterpret_cast<const u8 *>(header);
    set_sequence_and_fragment_number(pRxBlk, header->seq_ctrl);
    switch (pRxBlk->pHeader[1] & FC_BOTH_DS) {
    case FC_FROM_DS:
        pRxBlk->Addr1 = dest, pRxBlk->Addr2 = wdev->bssid, pRxBlk->Addr3 = source;
        break;
    case FC_TO_DS:
        pRxBlk->Addr1 = wdev->bssid, pRxBlk->Addr2 = source, pRxBlk->Addr3 = dest;
        break;
    case FC_BOTH_DS:
        pRxBlk->Addr1 = wdev->if_addr, pRxBlk->Addr2 = header->ta;
        pRxBlk->Addr3 = dest, pRxBlk->Addr4 = source;
        break;
    default:
        pRxBlk->Addr1 = dest, pRxBlk->Addr2 = source, pRxBlk->Addr3 = wdev->bssid;
    }
    return true;
}

bool fill_802_11_header(RX_BLK *pRxBlk)
{
    const u8 *header = pRxBlk->pData;
    if (pRxBlk->DataSize < 2 || pRxBlk->DataSize < header_len(header))
        return false;
    pRxBlk->pHeader = header;
    pRxBlk->Duration = u16(header[2] | header[3] << 8);
    if ((header[0] & FC_TYPE) != FC_TYPE_CTRL)
        set_sequence_and_fragment_number(pRxBlk, u16(header[22] | header[23] << 8));
    pRxBlk->Addr1 = header + 4;
    pRxBlk->Addr2 = header + 10;
    pRxBlk->Addr3 = header + 16;
    if ((header[1] & FC_BOTH_DS) == FC_BOTH_DS)
        pRxBlk->Addr4 = header + 24;
    return true;
}

// Notes whether the chip has decrypted an authentication frame. The third message of a shared-key authentication is
// encrypted, and the chip decrypts it if it has the key.
void mark_if_decrypted(RX_BLK *pRxBlk)
{
    const auto get = [pRxBlk](HwField field) { return field_get(pRxBlk->rmac_info->word, field); };
    if (!get(rxd::SecMode) || get(rxd::CipherMis) || get(rxd::CipherLenMis))
        return;
    pRxBlk->pRxInfo->Decrypted = 1;
    LOG(LOG_RX, LOG_TRACE, "%s(): SecMode = 0x%x, CipherMis = %d, CipherLenMis = %d, TkipMicErr = %d, IcvErr = %d\n",
        "QLFillRxBlkAndPacketProcess", get(rxd::SecMode), get(rxd::CipherMis), get(rxd::CipherLenMis),
        get(rxd::TkipMicErr), get(rxd::IcvErr));
}

// For a client link: writes the new transmitter's address to the chip if two QoS data frames or BlockAckReqs in a row
// have the same TID, but different transmitters.
void track_transmitter_and_tid(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const u8 *header = pRxBlk->pHeader;
    if ((header[0] & FC_KIND) == FC_QOS_DATA)
        TaTidRecAndCmp(pAd, pRxBlk, pRxBlk->SN, pRxBlk->TID);
    else if ((header[0] & FC_KIND) == FC_BAR)
        TaTidRecAndCmp(pAd, pRxBlk, u16(header[18] | header[19] << 8) >> 4, header[17] >> 4);
}

constexpr RX_INFO kInfoByAddrClass[] = {{}, {.U2M = 1}, {.Mcast = 1}, {.Bcast = 1}}; // index: RXD_ADDR_*

// The upper bits of descriptor word 2, beginning with that of rxd::Fragment, tell the kind of frame. They are the index
// of kInfoByFrameKind, which contains the RX_INFO for each kind.
constexpr u32 FRAME_KIND_SHIFT = __builtin_ctz(rxd::Fragment.mask);
constexpr auto kInfoByFrameKind = [] {
    std::array<RX_INFO, 1 << (32 - FRAME_KIND_SHIFT)> kinds{};
    for (u32 i = 0; i < kinds.size(); i++) {
        const u32 words[] = {0, 0, i << FRAME_KIND_SHIFT};
        kinds[i].DATA = !field_get(words, rxd::NoData);
        kinds[i].NULLDATA = field_get(words, rxd::Null);
        kinds[i].FRAG = field_get(words, rxd::Fragment);
        kinds[i].AMPDU = !field_get(words, rxd::NonAmpdu);
    }
    return kinds;
}();

void fill_rx_info(RX_INFO *info, const u32 (&words)[3])
{
    const auto get = [&words](HwField field) { return field_get(words, field); };
    *info = std::bit_cast<RX_INFO>(std::bit_cast<u32>(kInfoByAddrClass[get(rxd::AddrClass)]) |
                                   std::bit_cast<u32>(kInfoByFrameKind[words[2] >> FRAME_KIND_SHIFT]));
    if (get(rxd::BSSID) != RXD_BSS_NONE)
        info->MyBss = 1;
    if (get(rxd::HTC))
        info->HTC = 1;
    if (words[2] & (rxd::FcsErr.mask | rxd::CipherErr.mask)) {
        info->Crc = get(rxd::FcsErr);
        info->CipherErr = get(rxd::CipherErr);
    }
}

// Sets the sender of a group frame to the root access point's entry if the chip has reported the entry with the link's
// group key. A client link has both entries in the chip's station table, and the chip may report either of them.
void replace_group_key_entry_by_root_ap(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    for (const APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (link.bValid && link.wdev.bss_info_argument.BcMcWlanIdx == pRxBlk->wcid)
            return set_sender(pAd, pRxBlk, link.RootWcid);
}

u16 fill_rx_blk(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    RMAC_RXD *rxd = reinterpret_cast<RMAC_RXD *>(pkt->data);
    if (pkt->len < sizeof(RMAC_RXD))
        return mark_no_frame(pRxBlk);
    set_sender(pAd, pRxBlk, field_get(rxd->word, rxd::WlanIndex));
    const u32 words[] = {rxd->word[0], rxd->word[1], rxd->word[2]};
    const auto get = [&words](HwField field) { return field_get(words, field); };
    const u32 groups = get(rxd::GroupValid), byte_cnt = get(rxd::RxByteCnt);
    const u32 head = rxd_len(groups) + (get(rxd::HdrOffset) ? RXD_PAD : 0);
    if (head > byte_cnt || byte_cnt > pkt->len) {
        LOG(LOG_RX, LOG_WARN, "%s(): %d bytes received, %d announced behind a descriptor of %d\n",
            "QLFillRxBlkAndPacketProcess", pkt->len, byte_cnt, head);
        return mark_no_frame(pRxBlk);
    }

    pRxBlk->rmac_info = rxd;
    pRxBlk->pRxInfo = reinterpret_cast<RX_INFO *>(&pRxBlk->hw_rx_info[3]);
    fill_rx_info(pRxBlk->pRxInfo, words);
    if (!pRxBlk->pRxInfo->U2M)
        replace_group_key_entry_by_root_ap(pAd, pRxBlk);
    const u16 size = u16(byte_cnt - head);
    pRxBlk->DataSize = pRxBlk->MPDUtotalByteCnt = size;
    pRxBlk->bss_idx = get(rxd::BSSID);
    pRxBlk->key_idx = get(rxd::KeyID);
    pRxBlk->TID = get(rxd::TID);
    pRxBlk->PayloadFormat = get(rxd::PayloadFormat);
    pRxBlk->DeAmsduFail = get(rxd::DeAmsduFail);

    const bool translated = get(rxd::HdrTrans), failed = get(rxd::HdrTransFail), has_header = groups & RXD_GROUP_4;
    if (translated)
        pRxBlk->Flags |= fRX_HDR_TRANS;
    if (failed || (translated ? !has_header : has_header && get(rxd::PktType) <= RMAC_RX_PKT_TYPE_RX_NORMAL))
        LOG(LOG_RX, LOG_INFO, "%s(): Error! HdrTrans=%d, GrpVld=%d, HdrTransFail=%d\n", "QLFillRxBlkAndPacketProcess",
            translated, groups, failed);

    VsmpOsPktInit(pkt, pkt->dev, pkt->data + head, size);
    pRxBlk->pRxPacket = pkt;
    pRxBlk->pData = pkt->data;
    if (!(translated ? fill_translated_header(pAd, pRxBlk, groups) : fill_802_11_header(pRxBlk)))
        return mark_no_frame(pRxBlk);

    if (groups & RXD_GROUP_3)
        ParseRxVPacket(pAd, RXV_OF_FRAME, pRxBlk, rxd_vector(rxd, groups));
    if (pRxBlk->pHeader[0] == FC_AUTH)
        mark_if_decrypted(pRxBlk);
    const bool from_station = pRxBlk->pEntry && pRxBlk->pEntry->EntryType == ENTRY_TYPE_STA_CLIENT;
    if (pRxBlk->pRxInfo->U2M && !from_station)
        track_transmitter_and_tid(pAd, pRxBlk);
    return u16(head);
}

} // namespace

// --- handlers of reports and frames ----------------------------------------------------------------------

void txs_handler(VSMP_ADAPTER *pAd, RX_BLK *, NDIS_PACKET *pkt)
{
    const auto *head = reinterpret_cast<const RMAC_RXD *>(pkt->data);
    if (field_get(head->word, rxd::RxByteCnt) == 0)
        return;

    bool trouble = false;
    const auto entries =
        checked_report_entries<TXS_ENTRY>(bytes_of(pkt), "ReceivedByteCnt not equal txs_entry required!\n");
    for (const TXS_ENTRY &entry : entries) {
        const u32 word = entry.word[0];
        trouble |= !ParseTxSPacket(pAd, word >> 24, word >> 13 & 1, &entry);
    }
    if (trouble) {
        constexpr u32 dump_max = 400;
        const u32 len = field_get(head->word, rxd::RxByteCnt);
        LOG(LOG_RX, LOG_ERROR, "%s(): Previous received TxS has error, dump raw data!\n", __func__);
        LOG(LOG_RX, LOG_ERROR, "\tTxS Report: Cnt=%d, ByteCnt=%d\n", u32(entries.size()), len);
        hex_dump("Raw data", pkt->data, len < dump_max ? len : dump_max);
    }
}

void rxv_handler(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    for (const RXV_ENTRY &entry :
         checked_report_entries<RXV_ENTRY>(bytes_of(pkt), "ReceivedByteCnt not equal rxv_entry required!\n"))
        ParseRxVPacket(pAd, RXV_OF_REPORT, pRxBlk, &entry);
}

void tmr_handler(VSMP_ADAPTER *pAd, RX_BLK *, NDIS_PACKET *pkt)
{
    if (pkt->len >= sizeof(TMR_REPORT))
        TmrReportParser(pAd, reinterpret_cast<const TMR_REPORT *>(pkt->data), 0);
}

void tx_free_event_handler(VSMP_ADAPTER *pAd, RX_BLK *, NDIS_PACKET *pkt) { handle_token_report(pAd, bytes_of(pkt)); }

void rx_mcu_event_handler(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    pRxBlk->Flags |= fRX_EVENT_TAKEN;
    if (pkt->len > sizeof(RMAC_RXD) && pAd->chipOps.RxEventHandler)
        pAd->chipOps.RxEventHandler(pAd, pkt->data + sizeof(RMAC_RXD), pkt);
}

void free_tokens_of_unread_buffer(VSMP_ADAPTER *pAd, std::span<const u8> buffer)
{
    if (is_token_report(buffer))
        handle_token_report(pAd, buffer);
}

void pkt_alloc_fail_handle(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    pRxBlk->Flags = 0;
    free_tokens_of_unread_buffer(pAd, bytes_of(pkt));
}

// Handles a report. This function is not inlined, so that the code for reports does not slow down frames.
[[gnu::noinline]] static u16 handle_chip_report(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt, u8 type)
{
    switch (type) {
    case RMAC_RX_PKT_TYPE_RX_TXS:
        txs_handler(pAd, pRxBlk, pkt);
        break;
    case RMAC_RX_PKT_TYPE_RX_TXRXV:
        rxv_handler(pAd, pRxBlk, pkt);
        break;
    case RMAC_RX_PKT_TYPE_RX_TMR:
        tmr_handler(pAd, pRxBlk, pkt);
        return 0;
    case RMAC_RX_PKT_TYPE_TX_FREE_NOTIFY:
        tx_free_event_handler(pAd, pRxBlk, pkt);
        break;
    case RMAC_RX_PKT_TYPE_RX_EVENT:
        rx_mcu_event_handler(pAd, pRxBlk, pkt);
        break;
    default:
        LOG(LOG_RX, LOG_ERROR, "%s():Invalid PktType:%d\n", "QLFillRxBlkAndPacketProcess", type);
    }
    return mark_no_frame(pRxBlk);
}

u16 QLFillRxBlkAndPacketProcess(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    pRxBlk->Flags = 0;
    if (pkt->len < sizeof(le32))
        return mark_no_frame(pRxBlk);
    const u8 type = pkt->data[3] >> 5;
    const bool frame = type == RMAC_RX_PKT_TYPE_RX_NORMAL || type == RMAC_RX_PKT_TYPE_RX_DUP_RFB;
    return frame ? fill_rx_blk(pAd, pRxBlk, pkt) : handle_chip_report(pAd, pRxBlk, pkt, type);
}

void dump_rxblk(VSMP_ADAPTER *, const RX_BLK *pRxBlk)
{
    LOG(LOG_RX, LOG_OFF, "Dump RX_BLK Structure:\n");
    hex_dump("\tRawInfo", pRxBlk->hw_rx_info, sizeof(pRxBlk->hw_rx_info));
    LOG(LOG_RX, LOG_OFF, "\t\trmac_info=0x%p\n", pRxBlk->rmac_info);
    LOG(LOG_RX, LOG_OFF, "\t\tpRxPacket=0x%p, MPDUtotalByteCnt=%d\n", pRxBlk->pRxPacket, pRxBlk->MPDUtotalByteCnt);
    LOG(LOG_RX, LOG_OFF, "\t\tpData=0x%p\n", pRxBlk->pData);
    LOG(LOG_RX, LOG_OFF, "\t\tDataSize=%d\n", pRxBlk->DataSize);
    LOG(LOG_RX, LOG_OFF, "\t\tFlags=0x%x\n", pRxBlk->Flags);
    LOG(LOG_RX, LOG_OFF, "\t\tUserPriority=%d\n", pRxBlk->UserPriority);
    LOG(LOG_RX, LOG_OFF, "\t\tOpMode=%d\n", pRxBlk->OpMode);
    LOG(LOG_RX, LOG_OFF, "\tMirror Info from RMAC Info:\n");
    LOG(LOG_RX, LOG_OFF, "\t\tWCID=%d\n", pRxBlk->wcid);
    LOG(LOG_RX, LOG_OFF, "\t\tTID=%d\n", pRxBlk->TID);
    LOG(LOG_RX, LOG_OFF, "\t\tKey_idx=%d\n", pRxBlk->key_idx);
    LOG(LOG_RX, LOG_OFF, "\t\tBSS_IDX=%d\n", pRxBlk->bss_idx);
}
