#include "ql_wifi/embedded/common/rings/cut_through.h"

#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <utility>

// --- tokens --------------------------------------------------------------------------------------------------

static CT_TOKEN_LIST *token_list_of(const CT_TOKEN_QUEUE &queue) { return queue.inited ? queue.list : nullptr; }

void free_token_packet(VSMP_ADAPTER *pAd, CT_TOKEN &token)
{
    if (!token.pkt)
        return;
    // The packet of an RX token is not mapped for DMA: pkt_len is 0, and nothing is unmapped.
    linux_pci_unmap_single(pAd->OS_Handle->pci_dev, token.pkt_pa, token.pkt_len, OS_DMA_TO_DEVICE);
    VSMPFreeNdisPacket(pAd, token.pkt);
    token.pkt = nullptr;
}

static inline NDIS_PACKET *check_and_release_token(VSMP_ADAPTER *pAd, CT_TOKEN_QUEUE &queue, u32 id, u8 *type,
                                                   const char *caller)
{
    CT_TOKEN_LIST *list = token_list_of(queue);
    if (!list)
        return nullptr;
    ASSERT_TEXT(id < CT_TOKEN_NUM, "token < PKT_TX_TOKEN_ID_CNT");
    if (id >= CT_TOKEN_NUM) {
        LOG(LOG_TOKEN, LOG_OFF, "%s(): Invalid token ID(%d)", caller, id);
        return nullptr;
    }

    BhOff guard;
    CT_TOKEN *token = list->PktToken + id;
    if (!token->pkt) {
        LOG(LOG_TOKEN, LOG_OFF, "%s(): buggy here? token ID(%d) without pkt!", caller, id);
        return nullptr;
    }
    *type = token->type;
    token->rx_buffer = nullptr;
    token->InOrder = token->rxDone = token->DropMark = 0;
    return release_token(pAd, *list, u16(id));
}

u16 cut_through_tx_enq(CT_CTRL_BLOCK *pCtCtrl, NDIS_PACKET *pPkt, u8 type, u32 pkt_pa, u32 pkt_len)
{
    CT_TOKEN_LIST *list = token_list_of(pCtCtrl->TxTokenQue);
    ASSERT(pPkt);
    ASSERT(list);
    if (!pPkt || !list)
        return CT_TOKEN_NONE;

    BhOff guard;
    return take_tx_token(pCtCtrl->pAd, *list, pPkt, type, pkt_pa, pkt_len, VSMP_GetCurrentSystemTick(nullptr));
}

NDIS_PACKET *cut_through_tx_deq(CT_CTRL_BLOCK *pCtCtrl, u32 token, u8 *type)
{
    BhOff guard;
    NDIS_PACKET *pkt = check_and_release_token(pCtCtrl->pAd, pCtCtrl->TxTokenQue, token, type, __func__);
    if (pkt)
        pCtCtrl->TxTokenQue.list->TxFramesByWcid[packet_control_block(pkt).wcid]--;
    return pkt;
}

WcidCounts count_tx_frames_by_wcid(const CT_CTRL_BLOCK *pCtCtrl)
{
    WcidCounts receivers{};
    if (!is_tx_token_list_ready(pCtCtrl))
        return receivers;
    BhOff guard;
    os_move_mem(receivers.data(), pCtCtrl->TxTokenQue.list->TxFramesByWcid, sizeof receivers);
    return receivers;
}

void detach_tx_tokens_from_wcid(const CT_CTRL_BLOCK *pCtCtrl, u8 wcid)
{
    if (!is_tx_token_list_ready(pCtCtrl))
        return;
    BhOff guard;
    CT_TOKEN_LIST &list = *pCtCtrl->TxTokenQue.list;
    if (!list.TxFramesByWcid[wcid])
        return;
    for (const CT_TOKEN &token : list.PktToken)
        if (token.pkt && packet_control_block(token.pkt).wcid == wcid)
            packet_control_block(token.pkt).wcid = 0;
    list.TxFramesByWcid[0] += std::exchange(list.TxFramesByWcid[wcid], u16(0));
}

u16 cut_through_rx_enq(CT_CTRL_BLOCK *pCtCtrl, void *buffer, u8 type)
{
    CT_TOKEN_LIST *list = token_list_of(pCtCtrl->RxTokenQue);
    ASSERT(buffer);
    ASSERT(list);
    if (!buffer || !list)
        return CT_TOKEN_NONE;

    BhOff guard;
    const u16 id = take_token_id(*list);
    if (id == CT_TOKEN_NONE)
        return id;
    CT_TOKEN &token = list->PktToken[id];
    free_token_packet(pCtCtrl->pAd, token);
    token.rx_buffer = buffer;
    token.type = type;
    return id;
}

// Returns the RX token with this number, whether it is free or not. Null: the number is invalid, or the RX tokens don't
// exist.
static CT_TOKEN *find_rx_token(CT_CTRL_BLOCK *pCtCtrl, u32 id, const char *caller)
{
    CT_TOKEN_LIST *list = token_list_of(pCtCtrl->RxTokenQue);
    if (!list)
        return nullptr;
    if (id < CT_TOKEN_NUM)
        return &list->PktToken[id];
    LOG(LOG_TOKEN, LOG_OFF, "%s(): Invalid token ID(%d)", caller, id);
    return nullptr;
}

void cut_through_rx_pkt_assign(CT_CTRL_BLOCK *pCtCtrl, u32 token, NDIS_PACKET *pPkt)
{
    BhOff guard;
    if (CT_TOKEN *found = find_rx_token(pCtCtrl, token, __func__))
        found->pkt = pPkt;
}

bool cut_through_rx_mark_rxdone(CT_CTRL_BLOCK *pCtCtrl, u32 token)
{
    BhOff guard;
    CT_TOKEN *found = find_rx_token(pCtCtrl, token, __func__);
    if (!found)
        return false;
    found->rxDone = 1;
    VSMP_GetCurrentSystemTime(&found->rxDone_time);
    return true;
}

u32 cut_through_rx_in_order(CT_CTRL_BLOCK *pCtCtrl, u32 token)
{
    const CT_TOKEN *found = find_rx_token(pCtCtrl, token, __func__);
    return found ? found->InOrder : 0;
}

u32 cut_through_rx_drop(CT_CTRL_BLOCK *pCtCtrl, u32 token)
{
    const CT_TOKEN *found = find_rx_token(pCtCtrl, token, __func__);
    return found ? found->DropMark : 0;
}

NDIS_PACKET *cut_through_rx_deq(CT_CTRL_BLOCK *pCtCtrl, u32 token, u8 *type)
{
    return check_and_release_token(pCtCtrl->pAd, pCtCtrl->RxTokenQue, token, type, __func__);
}

// --- flow control --------------------------------------------------------------------------------------------

bool cut_through_tx_state(const CT_CTRL_BLOCK *pCtCtrl, u8 bits, u8 ring)
{
    const auto blocked = [&](u32 r) { return (pCtCtrl->tx_flow_state[r] & bits) == bits; };
    if (ring == CT_BOTH_RINGS)
        return blocked(0) || blocked(1);
    return ring < TX_RING_NUM && blocked(ring);
}

static void stop_device_queue(CT_CTRL_BLOCK *pCtCtrl, NetDevice *dev, u8 bits, u8 ring)
{
    pCtCtrl->tx_flow_state[ring] |= bits;
    for (const TX_BLOCK_DEV &stopped : ListEach<&TX_BLOCK_DEV::list>(&pCtCtrl->tx_block_list[ring]))
        if (stopped.dev == dev) {
            // Stops the queue again. Other code may have woken the queue, when an interface went up, a radio was
            // switched on or a test ended.
            queue_stop(dev);
            return;
        }

    if (!dev)
        return;
    TX_BLOCK_DEV *record = os_alloc_zeroed<TX_BLOCK_DEV>(pCtCtrl->pAd);
    if (!record) {
        LOG(LOG_TOKEN, LOG_ERROR, "can not allocate TX_BLOCK_DEV");
        return;
    }
    record->dev = dev;
    list_append(&pCtCtrl->tx_block_list[ring], &record->list);
    queue_stop(dev);
}

static void clear_block_and_wake_queues(CT_CTRL_BLOCK *pCtCtrl, u8 bits, u8 ring)
{
    pCtCtrl->tx_flow_state[ring] &= u8(~bits);
    if (pCtCtrl->tx_flow_state[ring])
        return;
    for (TX_BLOCK_DEV &stopped : ListEach<&TX_BLOCK_DEV::list>(&pCtCtrl->tx_block_list[ring])) {
        list_del(&stopped.list);
        queue_wake(stopped.dev);
        os_free_mem(&stopped);
    }
}

void cut_through_tx_flow_block(CT_CTRL_BLOCK *pCtCtrl, NetDevice *dev, u8 bits, u8 block, u8 ring)
{
    BhOff guard;
    for (u8 r = 0; r < TX_RING_NUM; r++) {
        if (ring != r && ring != CT_BOTH_RINGS)
            continue;
        if (block)
            stop_device_queue(pCtCtrl, dev, bits, r);
        else
            clear_block_and_wake_queues(pCtCtrl, bits, r);
    }
}

void cut_through_remove_stopped_device(CT_CTRL_BLOCK *pCtCtrl, const NetDevice *dev)
{
    BhOff guard;
    for (ListLink &list : pCtCtrl->tx_block_list)
        for (TX_BLOCK_DEV &stopped : ListEach<&TX_BLOCK_DEV::list>(&list))
            if (stopped.dev == dev) {
                list_del(&stopped.list);
                os_free_mem(&stopped);
            }
}

void wake_devices_when_tokens_are_free(CT_CTRL_BLOCK *pCtCtrl)
{
    const CT_TOKEN_LIST *list = token_list_of(pCtCtrl->TxTokenQue);
    if (cut_through_tx_state(pCtCtrl, CT_BLOCK_NO_TOKEN, CT_BOTH_RINGS) && list &&
        list->FreeTokenNum > pCtCtrl->TxTokenHighMark)
        cut_through_tx_flow_block(pCtCtrl, nullptr, CT_BLOCK_NO_TOKEN, FALSE, CT_BOTH_RINGS);
}

// --- creation and removal ------------------------------------------------------------------------------------

// Allocates a token list in virtual memory: each open allocates the lists again, and after some weeks a board has no
// contiguous block of this size left.
static CT_TOKEN_LIST *alloc_token_list() { return static_cast<CT_TOKEN_LIST *>(VsmpOsVmalloc(sizeof(CT_TOKEN_LIST))); }

static bool cut_through_token_list_init(CT_TOKEN_QUEUE &queue)
{
    if (queue.inited) {
        LOG(LOG_TOKEN, LOG_ERROR, "%s(): TokenList already inited!shall not happened!", __func__);
        if (queue.list)
            LOG(LOG_TOKEN, LOG_ERROR, "\tlist.id_head=%d, list.id_tail=%d", queue.list->id_head, queue.list->id_tail);
        else
            LOG(LOG_TOKEN, LOG_ERROR, "%s(): TokenList is NULL!", __func__);
        return false;
    }

    CT_TOKEN_LIST *list = queue.list = alloc_token_list();
    if (!list) {
        LOG(LOG_TOKEN, LOG_ERROR, "%s(): AllocMem failed!", __func__);
        return false;
    }
    os_zero_mem(list, sizeof *list);
    for (u32 i = 0; i <= CT_TOKEN_NUM; i++)
        list->FreeIdPool[i] = u16(i);
    list->id_tail = CT_TOKEN_NUM;
    list->FreeTokenNum = CT_TOKEN_NUM;
    queue.inited = 1;
    LOG(LOG_TOKEN, LOG_OFF, "%s(): TokenList inited done!id_head/tail=%d/%d", __func__, list->id_head, list->id_tail);
    return true;
}

static void cut_through_token_list_destroy(VSMP_ADAPTER *pAd, CT_TOKEN_QUEUE &queue)
{
    if (!queue.inited)
        return;
    LOG(LOG_TOKEN, LOG_OFF, "%s(): %p,%p", __func__, &queue, queue.list);
    {
        BhOff guard;
        queue.inited = 0;
    }
    for (CT_TOKEN &token : queue.list->PktToken)
        free_token_packet(pAd, token);
    VsmpOsVfree(queue.list);
    queue.list = nullptr;
}

static void init_fast_path_queues(VSMP_ADAPTER *pAd)
{
    packet_list_init(&pAd->FastPathTxMgmtQue);
    packet_list_init(&pAd->FastPathTxQue);
    pAd->FPTxElementFreeNum = pAd->MinFPTxElementFreeNum = FP_TX_ELEMENT_NUM;
    pAd->FPTxElementFullNum = 0;
}

static void destroy_fast_path_queues(VSMP_ADAPTER *pAd)
{
    BhOff guard;
    for (PacketList *queue : {&pAd->FastPathTxQue, &pAd->FastPathTxMgmtQue})
        while (NDIS_PACKET *pkt = packet_list_remove_head(queue))
            VSMPFreeNdisPacket(pAd, pkt);
    pAd->FPTxElementFreeNum = 0; // no packet can be queued until cut_through_init() runs again
}

static void init_ct_control_block(CT_CTRL_BLOCK &ctrl)
{
    ctrl.CtMode = CT_MODE_TX;
    ctrl.TxRingLowMark = 5;
    ctrl.TxRingUnblockMark = 5;
    ctrl.TxTokenLowMark = 211;
    ctrl.TxTokenHighMark = 216;
    ctrl.RxTokenLowMark = 5;
    ctrl.RxTokenHighMark = 10;
    for (ListLink &list : ctrl.tx_block_list)
        list_init(&list);
}

bool cut_through_init(CT_CTRL_BLOCK **ppCtCtrl, VSMP_ADAPTER *pAd)
{
    CT_CTRL_BLOCK *ctrl = os_alloc_zeroed<CT_CTRL_BLOCK>(pAd);
    if (!ctrl) {
        LOG(LOG_TOKEN, LOG_ERROR, "%s os_alloc_mem fail", __func__);
        return false;
    }
    ctrl->pAd = pAd;
    init_ct_control_block(*ctrl);

    init_fast_path_queues(pAd);
    if (!cut_through_token_list_init(ctrl->TxTokenQue) || !cut_through_token_list_init(ctrl->RxTokenQue)) {
        cut_through_deinit(&ctrl);
        return false;
    }
    *ppCtCtrl = ctrl;
    tasklet_init(pAd->fp_tasklet, FastPathDequeBh, uptr(pAd));
    pAd->fp_tasklet_ready = 1;
    return true;
}

void cut_through_deinit(CT_CTRL_BLOCK **ppCtCtrl)
{
    CT_CTRL_BLOCK *ctrl = *ppCtCtrl;
    VSMP_ADAPTER *pAd = ctrl->pAd;
    if (pAd->fp_tasklet_ready) {
        pAd->fp_tasklet_ready = 0; // while this flag is 0, the tasklet can't schedule itself again
        tasklet_kill(pAd->fp_tasklet);
    }

    cut_through_token_list_destroy(pAd, ctrl->TxTokenQue);
    cut_through_token_list_destroy(pAd, ctrl->RxTokenQue);
    destroy_fast_path_queues(pAd);
    cut_through_tx_flow_block(ctrl, nullptr, 0xFF, FALSE, CT_BOTH_RINGS);
    *ppCtCtrl = nullptr;
    os_free_mem(ctrl);
}

void cut_through_set_mode(u32 *CtMode, u32 mode) { *CtMode = mode <= (CT_MODE_TX | CT_MODE_RX) ? mode : 0; }

u32 cut_through_get_mode(const u32 *CtMode) { return *CtMode; }

// --- commands ------------------------------------------------------------------------------------------------

static void print_free_token_ids(const CT_TOKEN_LIST &list)
{
    u32 printed = 0;
    for (u32 i = 0; i <= CT_TOKEN_NUM; i++) {
        if (list.FreeIdPool[i] == CT_TOKEN_NONE)
            continue;
        if (printed % 8 == 0)
            LOG_PIECE(LOG_CFG, LOG_OFF, printed ? "\n\t\t" : "\t\t");
        LOG_PIECE(LOG_CFG, LOG_OFF, "ID[%d]=%d ", i, list.FreeIdPool[i]);
        printed++;
    }
    if (printed)
        LOG_PIECE(LOG_CFG, LOG_OFF, "\n");
}

static void print_token_list(const CT_TOKEN_LIST &list)
{
    LOG(LOG_CFG, LOG_OFF, "CutThrough Tx Token Queue Status:");
    LOG(LOG_CFG, LOG_OFF, "\tFree ID Head/Tail = %d/%d", list.id_head, list.id_tail);
    LOG(LOG_CFG, LOG_OFF, "\tFree ID Pool List:");
    print_free_token_ids(list);
    LOG(LOG_CFG, LOG_OFF, "\tPkt Token Pool List:");
    for (u32 i = 0; i < CT_TOKEN_NUM; i++) {
        const CT_TOKEN &token = list.PktToken[i];
        if (token.pkt || token.InOrder || token.rxDone)
            LOG(LOG_CFG, LOG_OFF, "\t\tPktToken[%d]=0x%p, InOrder/rxDone=%d/%d", i, token.pkt, token.InOrder,
                token.rxDone);
    }
}

static void dump_token_queue(const CT_TOKEN_QUEUE &queue, const char *not_yet)
{
    if (!token_list_of(queue)) {
        LOG(LOG_CFG, LOG_OFF, not_yet);
        return;
    }
    // Prints a copy of the list. Printing takes long, and frames must be sent and received meanwhile.
    CT_TOKEN_LIST *copy = alloc_token_list();
    if (!copy) {
        LOG(LOG_CFG, LOG_ERROR, "%s():alloc memory failed", "dump_ct_token_list");
        return;
    }
    {
        BhOff guard;
        os_move_mem(copy, queue.list, sizeof *copy);
    }
    print_token_list(*copy);
    VsmpOsVfree(copy);
}

void dump_ct_token_list(CT_CTRL_BLOCK *pCtCtrl, u32 type)
{
    if (!(type & 0x3))
        LOG(LOG_CFG, LOG_ERROR, "%s(): Unkown type(%d)", __func__, type);
    if (type & 0x1)
        dump_token_queue(pCtCtrl->TxTokenQue, "CutThrough TX Token Queue not init yet!");
    if (type & 0x2)
        dump_token_queue(pCtCtrl->RxTokenQue, "CutThrough RX Token Queue not init yet!");
}

bool Set_CtLowWaterMark_Proc(VSMP_ADAPTER *pAd, char *value)
{
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (!ctrl || !value)
        return false;

    // Transmission stops when fewer tokens than the mark are free, and resumes when more than twice the mark are free.
    // With a mark of half of all tokens or more, transmission would never resume.
    const s32 asked = os_str_tol(value, nullptr, 10);
    const s32 mark = std::clamp(asked, 1, s32(CT_TOKEN_NUM / 2 - 1));
    if (mark != asked)
        LOG(LOG_CFG, LOG_OFF, "CtLowWaterMark: %d is not within 1 to %d", asked, CT_TOKEN_NUM / 2 - 1);

    ctrl->TxTokenLowMark = ctrl->RxTokenLowMark = u32(mark);
    ctrl->TxTokenHighMark = 2 * u32(mark);
    // Reception resumes when more RX tokens than this mark are free. With cut-through RX, the buffers of RX ring 0
    // always hold RX_RING_SIZE tokens, so a higher mark would never be reached.
    ctrl->RxTokenHighMark = std::min(2 * u32(mark), CT_TOKEN_NUM - RX_RING_SIZE - 1);
    LOG(LOG_CFG, LOG_OFF, "Set CtLowWaterMark: %d", mark);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"CtLowWaterMark", Set_CtLowWaterMark_Proc},
};
const COMMAND_FILE cut_through_cmds{.set = kSet};
