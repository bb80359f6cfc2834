#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

enum : u8 { SUBTYPE_BAR = 8, SUBTYPE_BA = 9, SUBTYPE_PS_POLL = 10 };
constexpr u32 BA_CONTROL_OFFSET = 16, START_SEQUENCE_OFFSET = 18,
              BA_BITMAP_OFFSET = 20; // offsets in BlockAckReq and BlockAck frames
constexpr u8 NO_ACK = 0x01, COMPRESSED = 0x04;

// Logs a BlockAck. The chip has already processed the frame.
void log_block_ack(const RX_BLK *pRxBlk)
{
    const FrameView frame{{pRxBlk->pHeader, pRxBlk->DataSize}};
    if (!log_wanted(LOG_RX, LOG_INFO) || !frame.has(START_SEQUENCE_OFFSET))
        return;
    const u8 control = frame.byte(BA_CONTROL_OFFSET), *to = pRxBlk->Addr1, *from = pRxBlk->Addr2;
    LOG(LOG_RX, LOG_INFO, "%s():BlockAck From WCID:%d\n", "dev_rx_ctrl_frm", pRxBlk->wcid);
    LOG(LOG_RX, LOG_INFO, "\tA1:%pM,A2:%pM\n", to, from);
    LOG(LOG_RX, LOG_INFO, "\tBA control: ACKPolicy=%d, Compressed=%d, TID=%d\n", control & NO_ACK,
        (control & COMPRESSED) != 0, frame.byte(BA_CONTROL_OFFSET + 1) >> 4);
    if ((control & (COMPRESSED | NO_ACK)) != COMPRESSED)
        return;
    const FrameView bits = frame.from(BA_BITMAP_OFFSET);
    LOG(LOG_RX, LOG_INFO, "\tStartSeq=%d, bitmap=%02x %02x %02x %02x %02x %02x %02x %02x\n",
        frame.get_le16(START_SEQUENCE_OFFSET) >> 4, bits.byte(0), bits.byte(1), bits.byte(2), bits.byte(3),
        bits.byte(4), bits.byte(5), bits.byte(6), bits.byte(7));
}

// Returns the station that sent a control frame, or null if it is not associated. Control frames are not protected, so
// the WCID from the chip is used without a check. If the chip reports no WCID, the transmitter address is looked up.
MAC_TABLE_ENTRY *resolve_ctrl_sender(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    if (pRxBlk->wcid != WCID_NONE)
        return pRxBlk->pEntry;
    MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, pRxBlk->Addr2);
    if (entry)
        set_sender(pAd, pRxBlk, entry->wcid);
    return entry;
}

void handle_ps_poll(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const MAC_TABLE_ENTRY *entry = resolve_ctrl_sender(pAd, pRxBlk);
    if (!entry) {
        LOG(LOG_RX, LOG_WARN, "%s(): Cannot found WCID of PS-Poll packet!\n", "dev_rx_ctrl_frm");
        return;
    }
    const u16 aid = pRxBlk->Duration & 0x3FFF;
    if (entry->Aid == aid)
        VsmpHandleRxPsPoll(pAd, pRxBlk->Addr2, pRxBlk->wcid, FALSE);
    else
        LOG(LOG_RX, LOG_WARN, "%s(): Aid mismatch(pkt:%d, Entry:%d)!\n", "dev_rx_ctrl_frm", aid, entry->Aid);
}

// Sets the frame's sender (pEntry) to the station table entry that has the block-ack session. A client link and its
// repeater clients have separate entries for the root access point, so the receiver address of the frame selects the
// entry. False: no entry was found.
bool resolve_ba_session_owner(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk)
{
    const bool root = entry->EntryType == ENTRY_TYPE_APCLI_ROOT;
    if (!pAd->ApCfg.RepeaterEnable || !is_root_ap(entry))
        return true;
    if (const REPT_CLI_ENTRY *client = VSMPLookupRepeaterCliEntry(pAd, FALSE, pRxBlk->Addr1, TRUE)) {
        set_sender(pAd, pRxBlk, client->RootWcid);
        return client->bValid;
    }
    if (!root || entry->func_tb_idx >= MAX_APCLI_NUM)
        return false;
    set_sender(pAd, pRxBlk, pAd->ApCfg.ApCliTab[entry->func_tb_idx].RootWcid);
    return true;
}

void handle_block_ack_request(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const MAC_TABLE_ENTRY *entry = resolve_ctrl_sender(pAd, pRxBlk);
    if (!entry) {
        LOG(LOG_RX, LOG_TRACE, "%s(): Cannot found WCID of BAR packet!\n", "dev_rx_ctrl_frm");
    } else if (!resolve_ba_session_owner(pAd, entry, pRxBlk)) {
        const u8 *to = pRxBlk->Addr1, *from = pRxBlk->Addr2;
        LOG(LOG_RX, LOG_ERROR, "%s():Cannot found WCID of BAR packet!. A1:%pM,A2:%pM \n\r", "dev_rx_ctrl_frm", to,
            from);
        return;
    }
    const u8 *header = pRxBlk->pHeader;
    CntlEnqueueForRecv(pAd, pRxBlk->wcid, pRxBlk->MPDUtotalByteCnt, header);
    const u8 tid = header[BA_CONTROL_OFFSET + 1] >> 4;
    // A BlockAckReq that isn't compressed ends the block-ack session. This does not apply to a station with protected
    // management frames, because any device can send such a request: the station must send a protected DELBA instead.
    if (!(header[BA_CONTROL_OFFSET] & COMPRESSED) && pRxBlk->pEntry && !is_pmf_active(pAd, pRxBlk->pEntry) && tid < 8)
        BARecSessionTearDown(pAd, pRxBlk->wcid, tid, FALSE);
}

} // namespace

void dev_rx_ctrl_frm(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    switch (pRxBlk->pHeader[0] >> 4) {
    case SUBTYPE_BA:
        log_block_ack(pRxBlk);
        break;
    case SUBTYPE_PS_POLL:
        handle_ps_poll(pAd, pRxBlk);
        break;
    case SUBTYPE_BAR:
        handle_block_ack_request(pAd, pRxBlk);
        break;
    }
    VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
}
