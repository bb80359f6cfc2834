#include "ql_wifi/mcu/fw_channel.h"

#include "ql_wifi/embedded/common/start_stop/ser.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/mcu/fw_open.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

static constexpr u32 PACKET_MAX = 0x3FFF; // maximum length of a packet in bytes: a ring descriptor can't describe more
static constexpr u8 SEQ_MAX = 15;
static constexpr u32 DEFAULT_WAIT_MS = 3000;

static bool sender_waits_for_reply(const CMD_MSG *msg) { return msg->attr.ctrl_flags & CMD_FLAG_NEED_WAIT; }

// --- allocating, filling and freeing messages -------------------------------------------------------------------

static NDIS_PACKET *alloc_cmd_packet(VSMP_ADAPTER *pAd, u32 length)
{
    const CHIP_CAP &cap = pAd->chipCap;
    const u32 overhead = cap.cmd_header_len + cap.cmd_padding_len;
    if (length > PACKET_MAX - overhead)
        return nullptr;
    NDIS_PACKET *pkt = VsmpOSNetPktAlloc(pAd, overhead + length);
    if (pkt)
        packet_reserve(pkt, cap.cmd_header_len);
    return pkt;
}

CMD_MSG *DuvozAllocCmdMsg(VSMP_ADAPTER *pAd, u32 length)
{
    NDIS_PACKET *pkt = alloc_cmd_packet(pAd, length);
    if (!pkt) {
        LOG(LOG_FW, LOG_ERROR, "can not allocate net_pkt");
        return nullptr;
    }
    CMD_MSG *msg = os_alloc_zeroed<CMD_MSG>(pAd);
    if (!msg) {
        LOG(LOG_FW, LOG_ERROR, "can not allocate cmd msg");
        VSMPFreeNdisPacket(pAd, pkt);
        return nullptr;
    }
    msg->net_pkt = pkt;
    msg->pAd = pAd;
    BhLock guard{pAd->ctl.lock};
    pAd->ctl.alloc_cmd_msg++;
    return msg;
}

u16 GetRealPortQueueID(const CMD_MSG *msg, u8 cmd_type)
{
    constexpr u16 port_other = 2, port_command = 0x8000;
    const CHIP_CAP &cap = msg->pAd->chipCap;
    if (cap.hif_type != HIF_QL)
        return port_other;
    return cmd_type == CMD_ID_FW_SCATTER ? cap.ext_cmd_port_queue : port_command;
}

void DuvozInitCmdMsg(CMD_MSG *msg, CMD_MSG_ATTR attr)
{
    LOG(LOG_FW, LOG_INFO, "%s:: mcu_dest(%d), cmd_type(0x%x), ExtCmdType(0x%x)", __func__, attr.mcu_dest, attr.cmd_type,
        attr.ext_cmd_type);
    msg->pq_id = GetRealPortQueueID(msg, attr.cmd_type);
    msg->attr = attr;
    if (sender_waits_for_reply(msg))
        completion_init(msg->ack_done);
}

void DuvozAppendCmdMsg(CMD_MSG *msg, const void *data, u32 len)
{
    if (msg && data)
        os_move_mem(packet_put(msg->net_pkt, len), data, len);
}

void DuvozAppendHeadCmdMsg(CMD_MSG *msg, const void *data, u32 len)
{
    if (data)
        os_move_mem(packet_push(msg->net_pkt, len), data, len);
}

void DuvozFreeCmdMsg(CMD_MSG *msg)
{
    if (!msg)
        return;
    if (VSMP_ADAPTER *pAd = msg->pAd) {
        BhLock guard{pAd->ctl.lock};
        pAd->ctl.free_cmd_msg++;
    } else {
        LOG(LOG_FW, LOG_ERROR, "%s: pAd is null", __func__);
    }
    os_free_mem(msg);
}

void DuvozForceFreeCmdMsg(CMD_MSG *msg)
{
    if (!msg)
        return;
    VSMPFreeNdisPacket(msg->pAd, msg->net_pkt);
    DuvozFreeCmdMsg(msg);
}

// --- the six lists of messages ----------------------------------------------------------------------------------

SpinLock *DuvozGetSpinLock(DUVOZ_CTRL *ctl, ListLink *list)
{
    for (ListLink *own : {&ctl->txq, &ctl->rxq, &ctl->ackq, &ctl->kickq, &ctl->tx_doneq, &ctl->rx_doneq})
        if (list == own)
            return &ctl->lock;

    LOG(LOG_FW, LOG_ERROR, "list pointer = %p", list);
    LOG(LOG_FW, LOG_ERROR, "txq = %p, rxq = %p, ackq = %p, kickq = %p, tx_doneq = %p, rx_doneq = %p", &ctl->txq,
        &ctl->rxq, &ctl->ackq, &ctl->kickq, &ctl->tx_doneq, &ctl->rx_doneq);
    LOG(LOG_FW, LOG_ERROR, "%s:illegal list", __func__);
    return nullptr;
}

static void add_cmd_to_list(ListLink *list, CMD_MSG *msg, u32 state, void (*add)(ListLink *, ListLink *))
{
    SpinLock *lock = DuvozGetSpinLock(&msg->pAd->ctl, list);
    if (!lock)
        return;
    BhLock guard{*lock};
    msg->state = state;
    add(list, &msg->list);
}

void DuvozQueueTailCmdMsg(ListLink *list, CMD_MSG *msg, u32 state) { add_cmd_to_list(list, msg, state, list_append); }
void DuvozQueueHeadCmdMsg(ListLink *list, CMD_MSG *msg, u32 state) { add_cmd_to_list(list, msg, state, list_prepend); }

void DuvozUnlinkCmdMsg(CMD_MSG *msg, ListLink *list)
{
    SpinLock *lock = msg ? DuvozGetSpinLock(&msg->pAd->ctl, list) : nullptr;
    if (!lock)
        return;
    BhLock guard{*lock};
    if (is_on_list(&msg->list))
        list_del(&msg->list);
}

CMD_MSG *DuvozDequeueCmdMsg(DUVOZ_CTRL *ctl, ListLink *list)
{
    SpinLock *lock = DuvozGetSpinLock(ctl, list);
    if (!lock)
        return nullptr;
    BhLock guard{*lock};
    if (list_empty(list))
        return nullptr;
    CMD_MSG *msg = list_entry<&CMD_MSG::list>(list->next);
    list_del(&msg->list);
    return msg;
}

u32 DuvozQueueLen(DUVOZ_CTRL *ctl, ListLink *list)
{
    SpinLock *lock = DuvozGetSpinLock(ctl, list);
    if (!lock)
        return 0;
    BhLock guard{*lock};
    u32 len = 0;
    for ([[maybe_unused]] const CMD_MSG &msg : ListEach<&CMD_MSG::list>(list))
        len++;
    return len;
}

void DuvozIncErrorCount(DUVOZ_CTRL *ctl, u32 type)
{
    if (!is_fw_cmd_channel_up(*ctl))
        return;
    switch (type) {
    case CMD_MSG_KICKOUT_FAIL:
        ctl->tx_kickout_fail_count++;
        break;
    case CMD_MSG_TIMEOUT_FAIL:
        ctl->tx_timeout_fail_count++;
        break;
    case CMD_MSG_RECEIVE_FAIL:
        ctl->rx_receive_fail_count++;
        break;
    default:
        LOG(LOG_FW, LOG_ERROR, "%s:unknown cmd_msg_error_type(%d)", __func__, type);
    }
}

// --- sending a message ------------------------------------------------------------------------------------------

// Returns the log line with the reason why no command may be sent now, or null if commands may be sent.
static const char *reason_not_to_send(const VSMP_ADAPTER *pAd)
{
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD))
        return "%s: Could not send in band command due to diablefVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD";
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
        return "%s: Could not send in band command due to fVSMP_ADAPTER_NIC_NOT_EXIST";
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_SUSPEND))
        return "%s: Could not send in band command due to fVSMP_ADAPTER_SUSPEND";
    if (pAd->FwOpen.IsSilent)
        return "%s: Could not send in band command to a firmware that does not answer";
    return nullptr;
}

static bool may_send_cmd(const VSMP_ADAPTER *pAd, const CMD_MSG *msg)
{
    if (sender_waits_for_reply(msg) && in_interrupt()) {
        LOG(LOG_FW, LOG_ERROR, "BUG: %s is called from invalid context", "DuvozSendCmdMsg");
        LOG(LOG_FW, LOG_ERROR, "%s: Command type = %x, Extension command type = %x", "DuvozSendCmdMsg",
            msg->attr.cmd_type, msg->attr.ext_cmd_type);
        return false;
    }
    if (IsStopingPdma(&pAd->SerCurStat))
        return false;
    if (const char *why = reason_not_to_send(pAd)) {
        LOG(LOG_FW, LOG_ERROR, why, "DuvozSendCmdMsg");
        return false;
    }
    return true;
}

static bool is_cmd_seq_in_use(DUVOZ_CTRL &ctl, u8 seq)
{
    for (const CMD_MSG &waiting : ListEach<&CMD_MSG::list>(&ctl.ackq))
        if (waiting.seq == seq)
            return true;
    return false;
}

// Chooses the next sequence number that no waiting message uses, and returns it. Returns 0 if all 15 numbers are in
// use.
static u8 take_free_cmd_seq(DUVOZ_CTRL &ctl)
{
    BhLock guard{ctl.lock};
    for (u32 tries = 0; tries < SEQ_MAX; tries++) {
        ctl.seq = ctl.seq < SEQ_MAX ? ctl.seq + 1 : 1;
        if (!is_cmd_seq_in_use(ctl, ctl.seq))
            return ctl.seq;
        LOG(LOG_FW, LOG_ERROR, "command(seq: %d) is still running", ctl.seq);
        LOG(LOG_FW, LOG_ERROR, "command response nums = %d", GetCmdRspNum());
    }
    LOG(LOG_FW, LOG_ERROR, "no sequence number is free");
    return 0;
}

// Puts a message on the chip's DMA ring. If this fails, the message still belongs to the caller.
static Status submit_cmd_to_chip(VSMP_ADAPTER *pAd, CMD_MSG *msg)
{
    if (reason_not_to_send(pAd)) // checked again: the card may have been removed since the first check
        return STATUS_FAIL;
    if (sender_waits_for_reply(msg) && (msg->seq = take_free_cmd_seq(pAd->ctl)) == 0)
        return STATUS_FAIL;

    pAd->chipOps.FillCmdHeader(msg, msg->net_pkt);
    const Status status = pAd->chipOps.KickOutCmdMsg(pAd, msg);
    if (status != STATUS_OK)
        LOG(LOG_FW, LOG_ERROR, "kick out msg fail");
    return status;
}

// Queues a message, and puts it on the DMA ring. Frees the message if this fails. Disables bottom halves, so that no
// other sender takes the message from the queue and gets its status.
static Status queue_and_send_cmd(VSMP_ADAPTER *pAd, CMD_MSG *msg)
{
    BhOff off;
    DUVOZ_CTRL &ctl = pAd->ctl;
    DuvozQueueTailCmdMsg(&ctl.txq, msg, CMD_MSG_TX_START);
    Status status = STATUS_OK;
    while (CMD_MSG *next = DuvozDequeueCmdMsg(&ctl, &ctl.txq)) {
        status = submit_cmd_to_chip(pAd, next);
        if (status != STATUS_OK)
            DuvozForceFreeCmdMsg(next);
    }
    return status;
}

static void log_cmd_timeout(VSMP_ADAPTER *pAd, const CMD_MSG *msg, u32 wait_ms)
{
    DUVOZ_CTRL &ctl = pAd->ctl;
    LOG(LOG_FW, LOG_ERROR, "FWCmdTimeout: command (%x), ext_cmd_type (%x), seq(%d), timeout(%dms)", msg->attr.cmd_type,
        msg->attr.ext_cmd_type, msg->seq, wait_ms);
    LOG(LOG_FW, LOG_ERROR, "pAd->Flags  = 0x%.8lx", pAd->Flags);
    LOG(LOG_FW, LOG_ERROR, "txq qlen = %d", DuvozQueueLen(&ctl, &ctl.txq));
    LOG(LOG_FW, LOG_ERROR, "rxq qlen = %d", DuvozQueueLen(&ctl, &ctl.rxq));
    LOG(LOG_FW, LOG_ERROR, "kickq qlen = %d", DuvozQueueLen(&ctl, &ctl.kickq));
    LOG(LOG_FW, LOG_ERROR, "ackq qlen = %d", DuvozQueueLen(&ctl, &ctl.ackq));
    LOG(LOG_FW, LOG_ERROR, "tx_doneq.qlen = %d", DuvozQueueLen(&ctl, &ctl.tx_doneq));
    LOG(LOG_FW, LOG_ERROR, "rx_done qlen = %d", DuvozQueueLen(&ctl, &ctl.rx_doneq));
    LOG(LOG_FW, LOG_ERROR, "%s: msg state = %d", "DuvozSendCmdMsg", msg->state);
}

// Marks the card as removed if its chip ID reads as all ones. No interrupt reports that a card was pulled out. Without
// the mark, each further command would wait until its timeout.
static void detect_removed_card(VSMP_ADAPTER *pAd)
{
    constexpr u32 no_card = 0xFFFFFFFF;
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST) || reg_read(pAd, REG_CHIP_ID) != no_card)
        return;
    flags_set(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST);
    LOG(LOG_FW, LOG_ERROR, "%s: the card is gone", "DuvozSendCmdMsg");
}

// Returns the status of a command after the wait. Fails if no reply came in time, or if the reply lacks the data or the
// status that the sender needs.
static Status evaluate_cmd_reply(const CMD_MSG *msg, bool in_time)
{
    const bool is_read = msg->attr.rsp_buf || msg->attr.returns_firmware_status;
    if (!in_time || (is_read && !msg->answered)) {
        if (msg->attr.unanswered)
            *msg->attr.unanswered = 1;
        return STATUS_FAIL;
    }
    return msg->attr.returns_firmware_status ? Status(msg->result) : STATUS_OK;
}

// Waits for the reply to a command, and returns the command's status. The caller must not use the message afterwards:
// the bottom half frees it, or this function if the command channel was closed during the wait.
static Status wait_for_cmd_reply(VSMP_ADAPTER *pAd, CMD_MSG *msg)
{
    DUVOZ_CTRL &ctl = pAd->ctl;
    const u32 wait_ms = msg->attr.wait_time ? msg->attr.wait_time : DEFAULT_WAIT_MS;
    const bool in_time = wait_for_completion_timeout(msg->ack_done, VSMPMsecsToJiffies(wait_ms));
    const bool closed = msg->closed;
    if (!in_time && !closed) {
        log_cmd_timeout(pAd, msg, wait_ms);
        DuvozIncErrorCount(&ctl, CMD_MSG_TIMEOUT_FAIL);
        detect_removed_card(pAd);
    }

    DuvozUnlinkCmdMsg(msg, &ctl.ackq);
    const Status status = evaluate_cmd_reply(msg, in_time && !closed);
    if (closed) { // the command channel was closed during the wait, and its bottom half no longer runs
        DuvozFreeCmdMsg(msg);
        return status;
    }
    const u32 state = in_time ? CMD_MSG_TX_DONE : CMD_MSG_TX_TIMEOUT;
    LOG(LOG_FW, LOG_INFO, "%s: msg state = %d", "DuvozSendCmdMsg", state);
    DuvozQueueTailCmdMsg(&ctl.tx_doneq, msg, state);
    if (!in_time)
        detect_silent_firmware(pAd);
    return status;
}

Status DuvozSendCmdMsg(VSMP_ADAPTER *pAd, CMD_MSG *msg)
{
    if (may_sleep())
        wait_for_recovery_end(pAd);
    if (!may_send_cmd(pAd, msg)) {
        DuvozForceFreeCmdMsg(msg);
        return STATUS_FAIL;
    }
    // The flag is read before the message is sent: if no sender waits, the message may be freed as soon as it is on the
    // ring.
    const bool sleeps = sender_waits_for_reply(msg);
    const Status status = queue_and_send_cmd(pAd, msg);
    DuvozBhSchedule(pAd);
    return status != STATUS_OK || !sleeps ? status : wait_for_cmd_reply(pAd, msg);
}

Status QlCmdSendMsg(VSMP_ADAPTER *pAd, CMD_MSG *msg) { return DuvozSendCmdMsg(pAd, msg); }

// --- the bottom half, which frees completed messages ------------------------------------------------------------

void DuvozBhSchedule(VSMP_ADAPTER *pAd)
{
    DUVOZ_CTRL &ctl = pAd->ctl;
    if (is_fw_cmd_channel_up(ctl) && (!list_empty(&ctl.rx_doneq) || !list_empty(&ctl.tx_doneq)))
        tasklet_schedule(ctl.msg_tasklet);
}

static void DuvozRxProcessCmdMsg(VSMP_ADAPTER *pAd, CMD_MSG *msg)
{
    RX_BLK rx_blk;
    os_zero_mem(&rx_blk, sizeof rx_blk);
    if (pAd->chipCap.hif_type == HIF_QL)
        AsicFillRxBlkAndPktProcess(pAd, &rx_blk, msg->net_pkt);
}

static void process_and_free_cmd_msg(VSMP_ADAPTER *pAd, CMD_MSG *msg)
{
    switch (msg->state) {
    case CMD_MSG_RX_PROCESS:
        DuvozRxProcessCmdMsg(pAd, msg);
        break;
    case CMD_MSG_RX_DROP:
    case CMD_MSG_TX_FAIL:
    case CMD_MSG_TX_TIMEOUT:
    case CMD_MSG_TX_DONE:
        break;
    default:
        LOG(LOG_FW, LOG_ERROR, "unknow msg state(%d)", msg->state);
    }
    DuvozForceFreeCmdMsg(msg);
}

static void DuvozCmdMsgBh(uptr data)
{
    auto *pAd = reinterpret_cast<VSMP_ADAPTER *>(data);
    DUVOZ_CTRL &ctl = pAd->ctl;
    for (ListLink *done : {&ctl.rx_doneq, &ctl.tx_doneq})
        while (CMD_MSG *msg = DuvozDequeueCmdMsg(&ctl, done))
            process_and_free_cmd_msg(pAd, msg);
    DuvozBhSchedule(pAd);
}

// --- start and stop of the channel ------------------------------------------------------------------------------

static bool has_pci_like_bus(const VSMP_ADAPTER *pAd)
{
    return pAd->infType == INF_TYPE_PCI || pAd->infType == INF_TYPE_PCIE || pAd->infType == INF_TYPE_ON_CHIP;
}

Status DuvozCtrlInit(VSMP_ADAPTER *pAd)
{
    DUVOZ_CTRL &ctl = pAd->ctl;
    if (is_fw_cmd_channel_up(ctl) || !has_pci_like_bus(pAd))
        return STATUS_OK;

    flags_clear(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD);
    os_zero_mem(&ctl, sizeof ctl);
    tasklet_init(ctl.msg_tasklet, DuvozCmdMsgBh, uptr(pAd));
    for (ListLink *list : {&ctl.txq, &ctl.rxq, &ctl.ackq, &ctl.kickq, &ctl.tx_doneq, &ctl.rx_doneq})
        list_init(list);
    LOG(LOG_FW, LOG_OFF, "ctl->txq = %p", &ctl.txq);
    LOG(LOG_FW, LOG_OFF, "ctl->rxq = %p", &ctl.rxq);
    LOG(LOG_FW, LOG_OFF, "ctl->ackq = %p", &ctl.ackq);
    LOG(LOG_FW, LOG_OFF, "ctl->kickq = %p", &ctl.kickq);
    LOG(LOG_FW, LOG_OFF, "ctl->tx_doneq = %p", &ctl.tx_doneq);
    LOG(LOG_FW, LOG_OFF, "ctl->rx_doneq = %p", &ctl.rx_doneq);
    ctl.pAd = pAd;
    ctl.state = DUVOZ_CTRL_UP;
    return STATUS_OK;
}

// Empties a list of messages. If a sender waits for the reply to a message, wakes the sender, which frees the message.
// Frees all other messages.
static void DuvozCleanupCmdMsg(VSMP_ADAPTER *pAd, ListLink *list)
{
    while (CMD_MSG *msg = DuvozDequeueCmdMsg(&pAd->ctl, list)) {
        if (msg->state == CMD_MSG_WAIT_ACK_KICKED) {
            msg->closed = 1;
            complete(msg->ack_done);
        } else {
            DuvozForceFreeCmdMsg(msg);
        }
    }
}

void DuvozCtrlExit(VSMP_ADAPTER *pAd)
{
    DUVOZ_CTRL &ctl = pAd->ctl;
    if (!is_fw_cmd_channel_up(ctl))
        return;

    flags_clear(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD);
    complete(pAd->HwCtrl.SerDone); // wakes the senders that wait for the end of a recovery
    DuvozBhSchedule(pAd);
    ctl.state = 0;
    tasklet_kill(ctl.msg_tasklet);
    for (ListLink *list : {&ctl.txq, &ctl.ackq, &ctl.rxq, &ctl.kickq, &ctl.tx_doneq, &ctl.rx_doneq})
        DuvozCleanupCmdMsg(pAd, list);

    LOG(LOG_FW, LOG_OFF, "tx_kickout_fail_count = %ld", ctl.tx_kickout_fail_count);
    LOG(LOG_FW, LOG_OFF, "tx_timeout_fail_count = %ld", ctl.tx_timeout_fail_count);
    LOG(LOG_FW, LOG_OFF, "rx_receive_fail_count = %ld", ctl.rx_receive_fail_count);
    LOG(LOG_FW, LOG_OFF, "alloc_cmd_msg = %ld", ctl.alloc_cmd_msg);
    LOG(LOG_FW, LOG_OFF, "free_cmd_msg = %ld", ctl.free_cmd_msg);
}
