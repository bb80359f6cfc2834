#include "ql_wifi/mcu/fw_hif.h"

#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/mcu/fw_channel.h"
#include "ql_wifi/mcu/fw_download.h"
#include "ql_wifi/mcu/fw_event.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/time.h"

// --- headers of a command ---------------------------------------------------------------------------------------

struct CMD_TXD { // the hardware descriptor in front of a command, which uses only the first two words
    le32 word0, word1, reserved[6];
};
WIRE_SIZE(CMD_TXD, 32);

static constexpr u32 CMD_FRAME_LONG = 1 << 13 | 1 << 15; // marks a command frame with the long form of the descriptor
static constexpr u32 PKT_FT_CMD = 2 << 24, PKT_FT_FW_DOWNLOAD = 3 << 24;
static constexpr u8 FW_TXD_PKT_TYPE_CMD = 0xA0;
static constexpr u8 HOST2N9 = 0, HOST2CR4 = 2;

static CMD_TXD make_hw_cmd_header(const CMD_MSG *msg, u32 length)
{
    const u32 port = msg->pq_id >> 15, queue = msg->pq_id >> 10 & 0x1F;
    const bool image = msg->attr.cmd_type == CMD_ID_FW_SCATTER;
    return {.word0 = port << 31 | queue << 26 | length,
            .word1 = CMD_FRAME_LONG | (image ? PKT_FT_FW_DOWNLOAD : PKT_FT_CMD)};
}

static u8 set_or_query_code(u8 flags) { return flags & CMD_FLAG_NA ? 3 : flags & CMD_FLAG_SET ? 1 : 0; }

static FW_TXD make_fw_cmd_header(const CMD_MSG *msg, u32 length)
{
    const CMD_MSG_ATTR &attr = msg->attr;
    const bool wants_answer = (attr.ctrl_flags & (CMD_FLAG_NEED_RSP | CMD_FLAG_NA)) == CMD_FLAG_NEED_RSP;
    return {.length = u16(length),
            .pq_id = msg->pq_id,
            .cid = attr.cmd_type,
            .pkt_type = FW_TXD_PKT_TYPE_CMD,
            .set_query = set_or_query_code(attr.ctrl_flags),
            .seq = msg->seq,
            .ext_cid = attr.ext_cmd_type,
            .s2d_index = attr.mcu_dest == MCU_DEST_N9 ? HOST2N9 : HOST2CR4,
            .ext_cid_ack = attr.cmd_type == CMD_ID_EXT_CMD && wants_answer};
}

void DuvozQLFillCmdHeader(CMD_MSG *msg, NDIS_PACKET *pkt)
{
    const FW_TXD fw_txd = make_fw_cmd_header(msg, pkt->len + sizeof(FW_TXD));
    DuvozAppendHeadCmdMsg(msg, &fw_txd, sizeof fw_txd);
    const CMD_TXD txd = make_hw_cmd_header(msg, pkt->len + sizeof(CMD_TXD));
    DuvozAppendHeadCmdMsg(msg, &txd, sizeof txd);

    LOG(LOG_FW, LOG_INFO, "%s: mcu_dest(%d):%s", __func__, msg->attr.mcu_dest,
        fw_txd.s2d_index == HOST2N9 ? "HOST2N9" : "HOST2CR4");
    const auto *words = reinterpret_cast<const le32 *>(&fw_txd);
    LOG(LOG_FW, LOG_INFO, "%s: fw_txd: 0x%x 0x%x 0x%x, Length=%d", __func__, u32(words[0]), u32(words[1]),
        u32(words[2]), u16(fw_txd.length));
}

// --- DMA rings --------------------------------------------------------------------------------------------------

// Appends a packet to the ring. From then on the packet belongs to the ring: the driver frees the packet after the DMA
// engine has read it.
static void append_packet_to_ring(CTRL_RING &ring, NDIS_PACKET *pkt, u32 pa)
{
    RING_CELL &cell = ring.Cell[ring.TxCpuIdx];
    cell.pNdisPacket = pkt;
    cell.pNextNdisPacket = nullptr;
    cell.PacketPa = pa;
    cell.PacketLen = pkt->len;
    cell.AllocVa->SDPtr0 = pa;
    cell.AllocVa->word1 = DESC_LASTSEC0 | word_with_field(0, DESC_SDLEN0, pkt->len);
    ring.TxCpuIdx = (ring.TxCpuIdx + 1) % CTRL_RING_SIZE;
}

static Status put_command_on_ring(VSMP_ADAPTER *pAd, CMD_MSG *msg, CTRL_RING &ring, const char *name)
{
    BhLock guard{ring.lock};
    DUVOZ_CTRL &ctl = pAd->ctl;
    if (!is_fw_cmd_channel_up(ctl))
        return STATUS_FAIL;
    if (num_free_ring_slots(ring.TxCpuIdx, ring.TxSwFreeIdx, CTRL_RING_SIZE) == 0) {
        LOG(LOG_FW, LOG_WARN, "%s FreeNum == 0 (TxCpuIdx = %d, TxDmaIdx = %d, TxSwFreeIdx = %d)", name, ring.TxCpuIdx,
            ring.TxDmaIdx, ring.TxSwFreeIdx);
        return STATUS_FAIL;
    }
    NDIS_PACKET *pkt = msg->net_pkt;
    const u32 pa = pkt ? VsmpDrvPciMapSingle(pAd, pkt->data, pkt->len, MAP_BUFFER, OS_DMA_TO_DEVICE) : 0;
    if (!pa)
        return STATUS_FAIL;

    append_packet_to_ring(ring, pkt, pa);
    msg->net_pkt = nullptr;
    // The message must be on its list before the register write below starts the DMA, since the answer may come
    // immediately.
    if (msg->attr.ctrl_flags & CMD_FLAG_NEED_WAIT) {
        VSMP_GetCurrentSystemTime(&msg->send_time);
        DuvozQueueTailCmdMsg(&ctl.ackq, msg, CMD_MSG_WAIT_ACK_KICKED);
    } else {
        DuvozQueueTailCmdMsg(&ctl.tx_doneq, msg, CMD_MSG_TX_DONE);
    }
    reg_write(pAd, ring.RegCpuIdx, ring.TxCpuIdx);
    return STATUS_OK;
}

Status DuvozQLPciKickOutCmdMsg(VSMP_ADAPTER *pAd, CMD_MSG *msg)
{
    return put_command_on_ring(pAd, msg, pAd->CtrlRing, __func__);
}
Status DuvozQLPciKickOutCmdMsgFwDlRing(VSMP_ADAPTER *pAd, CMD_MSG *msg)
{
    return put_command_on_ring(pAd, msg, pAd->FwDwloRing, __func__);
}

// --- start and stop of the host interface -----------------------------------------------------------------------

void DuvozQLPciFwInit(VSMP_ADAPTER *pAd)
{
    LOG(LOG_FW, LOG_TRACE, "%s", __func__);
    pAd->ctl.fw_state = FW_STATE_IDLE;
    PciResetPDMAToMakeSurePreFetchIndexCorrect(pAd);
    if (is_e3(pAd))
        EnhancedPDMAInit(pAd);
    {
        IrqOff off;
        reg_write(pAd, REG_INT_SOURCE, 0xFFFFFFFF);
        reg_write(pAd, REG_INT_MASK, pAd->int_enable_reg);
        flags_set(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
    }
    VS54XXDMAEnable(pAd);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD | fVSMP_ADAPTER_START_UP);
}

void DuvozQLPciFwExit(VSMP_ADAPTER *pAd)
{
    LOG(LOG_FW, LOG_TRACE, "%s", __func__);
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD | fVSMP_ADAPTER_START_UP);
    VS54XXDMADisable(pAd);
    reg_write(pAd, REG_INT_MASK, 0);
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
}

// --- functions of CHIP_OPS --------------------------------------------------------------------------------------

static void set_host_interface_ops(VSMP_ADAPTER *pAd)
{
    CHIP_OPS &ops = pAd->chipOps;
    if (pAd->infType == INF_TYPE_PCIE || pAd->infType == INF_TYPE_ON_CHIP) {
        ops.FwInit = DuvozQLPciFwInit;
        ops.FwExit = DuvozQLPciFwExit;
        if (pAd->chipCap.need_load_fw)
            ops.KickOutCmdMsg = is_ql5290(pAd) ? DuvozQLPciKickOutCmdMsgFwDlRing : DuvozQLPciKickOutCmdMsg;
    }
    FwdlHookInit(pAd);
    ops.FillCmdHeader = DuvozQLFillCmdHeader;
    ops.RxEventHandler = DuvozQLRxEventHandler;
}

void ChipOpsMCUHook(VSMP_ADAPTER *pAd, u32 mcu_kind)
{
    LOG(LOG_FW, LOG_OFF, "%s", __func__);
    if (!(mcu_kind & MCU_KIND_DOWNLOAD))
        return;
    if (pAd->chipCap.hif_type == HIF_QL)
        set_host_interface_ops(pAd);
    pAd->chipOps.SendCmdMsg = DuvozSendCmdMsg;
    pAd->chipOps.MCUCtrlInit = DuvozCtrlInit;
    pAd->chipOps.MCUCtrlExit = DuvozCtrlExit;
}

void MCUSysExit(VSMP_ADAPTER *pAd)
{
    if (pAd->chipOps.FwExit)
        pAd->chipOps.FwExit(pAd);
    if (pAd->chipOps.MCUCtrlExit)
        pAd->chipOps.MCUCtrlExit(pAd);
}
