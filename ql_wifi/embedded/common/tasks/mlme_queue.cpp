#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/msg_routing.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"

// Received frames may fill half of the queue. The other half is reserved for messages from the driver.
static constexpr u32 MAX_RECEIVED_MESSAGES = MLME_QUEUE_DEPTH / 2;
static constexpr u32 HEADER_LEN = 24;

// --- the queue: a ring of elements ------------------------------------------------------------------------------
void MlmeQueueInit(VSMP_ADAPTER *, MLME_QUEUE *queue)
{
    BhLock guard{queue->Lock};
    queue->Num = queue->Head = queue->Tail = 0;
    os_zero_mem(queue->Entry, sizeof queue->Entry);
}

void MlmeQueueDestroy(MLME_QUEUE *queue)
{
    BhLock guard{queue->Lock};
    queue->Num = queue->Head = queue->Tail = 0;
}

bool MlmeQueueEmpty(const MLME_QUEUE *queue) { return queue->Num == 0; }

bool MlmeQueueFull(MLME_QUEUE *queue, u8 internal_sender)
{
    BhLock guard{queue->Lock};
    return queue->Num >= (internal_sender ? MLME_QUEUE_DEPTH : MAX_RECEIVED_MESSAGES) ||
           queue->Entry[queue->Tail].Occupied;
}

void MlmeDequeue(MLME_QUEUE *queue, MLME_QUEUE_ELEM **elem)
{
    BhLock guard{queue->Lock};
    *elem = &queue->Entry[queue->Head];
    queue->Head = (queue->Head + 1) % MLME_QUEUE_DEPTH;
    queue->Num--;
}

// Copies a message into the next free element and returns the element. Null: the queue is full. The caller holds the
// queue's lock until it has set the other fields.
static MLME_QUEUE_ELEM *enqueue_mlme_message(MLME_QUEUE &queue, u32 machine, u32 msg_type, u32 len, const void *msg)
{
    MLME_QUEUE_ELEM *elem = &queue.Entry[queue.Tail];
    if (elem->Occupied)
        return nullptr;
    queue.Tail = (queue.Tail + 1) % MLME_QUEUE_DEPTH;
    queue.Num++;
    elem->Occupied = TRUE;
    elem->IsReceived = FALSE;
    elem->Machine = machine;
    elem->MsgType = msg_type;
    elem->MsgLen = len;
    if (msg)
        os_move_mem(elem->Msg, msg, len);
    return elem;
}

void MlmeWakeUp(VSMP_ADAPTER *pAd) { VsmpOsMlmeUp(&pAd->mlmeTask); }

// --- messages from the driver -----------------------------------------------------------------------------------
static bool fits_mlme_message(const char *caller, u32 len)
{
    if (len <= MLME_MSG_MAX_LEN)
        return true;
    LOG(LOG_MGMT, LOG_ERROR, "%s: msg too large, size = %ld \n", caller, len);
    return false;
}

bool MlmeEnqueue(VSMP_ADAPTER *pAd, u32 machine, u32 msg_type, u32 len, const void *msg, u32 priv)
{
    MLME_QUEUE &queue = pAd->Mlme.Queue;
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) || !fits_mlme_message(__func__, len))
        return false;

    BhLock guard{queue.Lock};
    MLME_QUEUE_ELEM *elem = enqueue_mlme_message(queue, machine, msg_type, len, msg);
    if (!elem)
        return false;
    elem->Wcid = WCID_NONE;
    elem->Priv = priv;
    return true;
}

bool MlmeEnqueueForWsc(VSMP_ADAPTER *pAd, u32 event_id, u32 sender_id, u32 machine, u32 msg_type, u32 len,
                       const void *msg)
{
    MLME_QUEUE &queue = pAd->Mlme.Queue;
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS) || !fits_mlme_message(__func__, len))
        return false;

    BhLock guard{queue.Lock};
    MLME_QUEUE_ELEM *elem = enqueue_mlme_message(queue, machine, msg_type, len, msg);
    if (!elem)
        return false;
    elem->TimeStamp = u64(sender_id) << 32 | event_id;
    return true;
}

// --- received frames --------------------------------------------------------------------------------------------
static constexpr const char *RECEIVER = "MlmeEnqueueForRecv";

static bool can_enqueue_received_frame(VSMP_ADAPTER *pAd, const u8 *frame, u32 len)
{
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE))
        LOG(LOG_MGMT, LOG_TRACE, "%s(): fVSMP_ADAPTER_HALT_IN_PROGRESS\n", RECEIVER);
    else if (len > MLME_MSG_MAX_LEN)
        LOG(LOG_MGMT, LOG_ERROR, "%s(): frame too large, size = %ld \n", RECEIVER, len);
    else if (!frame)
        LOG(LOG_MGMT, LOG_ERROR, "%s(): frame is Null \n", RECEIVER);
    else if (len < HEADER_LEN)
        LOG(LOG_MGMT, LOG_ERROR, "%s(): frame too short, size = %ld \n", RECEIVER, len);
    else
        return true;
    return false;
}

static bool is_deauth_to_zero_address(const u8 *frame)
{
    constexpr u8 deauth = 0xC0, subtype = 0xF0;
    return (frame[0] & subtype) == deauth && is_zero_addr(frame + ADDR1_AT);
}

static bool is_for_our_bss(VSMP_ADAPTER *pAd, const u8 *addr1)
{
    for (const MBSS_ENTRY &bss : bss_list(pAd))
        if (os_equal_mem(bss.wdev.bssid, addr1, ADDR_LEN))
            return true;
    return false;
}

// Finds the client link that a frame belongs to: the link with the frame's receiver address, else the first link whose
// root access point has sent the frame.
static APCLI_ENTRY *find_link_of_frame(VSMP_ADAPTER *pAd, const u8 *frame)
{
    APCLI_ENTRY *by_root = nullptr;
    for (u32 i = 0; i < pAd->ApCfg.ApCliNum; i++) {
        APCLI_ENTRY *link = &pAd->ApCfg.ApCliTab[i];
        if (os_equal_mem(link->wdev.if_addr, frame + ADDR1_AT, ADDR_LEN))
            return link;
        if (!by_root && os_equal_mem(link->wdev.bssid, frame + ADDR2_AT, ADDR_LEN))
            by_root = link;
    }
    return by_root;
}

static bool select_machine_and_record_beacon(VSMP_ADAPTER *pAd, std::span<const u8> frame, APCLI_ENTRY *link,
                                             u32 *machine, u32 *msg_type)
{
    if (is_for_our_bss(pAd, &frame[ADDR1_AT]))
        return APMsgTypeSubst(pAd, frame, machine, msg_type);
    if (preCheckMsgTypeSubset(pAd, frame, machine, msg_type)) {
        if (link && *machine == AP_SYNC_STATE_MACHINE && *msg_type == AP_SYNC_MSG_PEER_BEACON) {
            VSMP_GetCurrentSystemTime(&link->BeaconTick);
            link->BeaconNow32 = pAd->Mlme.Now32;
        }
        return true;
    }
    return (link && ApCliMsgTypeSubst(pAd, frame, machine, msg_type)) || APMsgTypeSubst(pAd, frame, machine, msg_type);
}

static u32 get_receiver_priv_or_zero(VSMP_ADAPTER *pAd, const APCLI_ENTRY *link, const u8 *addr1)
{
    if (!link)
        return 0;
    const REPT_CLI_ENTRY *client =
        pAd->ApCfg.RepeaterEnable ? VSMPLookupRepeaterCliEntry(pAd, FALSE, addr1, TRUE) : nullptr;
    return client ? REPT_PRIV_BASE + client->CliIdx : u32(link - pAd->ApCfg.ApCliTab);
}

// Positions of the last two values of MLME_QUEUE_ELEM::RxSignal.
static constexpr u32 SNR_AT = 4, CHANNEL_AT = 5;

std::array<s8, 6> pack_rx_signal(const s8 *rssi, s8 snr, u8 channel)
{
    std::array<s8, 6> signal = {rssi[0], rssi[1], rssi[2], rssi[3]};
    signal[SNR_AT] = snr;
    signal[CHANNEL_AT] = s8(channel);
    return signal;
}

bool MlmeEnqueueForRecv(VSMP_ADAPTER *pAd, u8 wcid, const s8 *signal, u32 len, const u8 *frame, u8 op_mode, WDEV *,
                        u8 phy_mode)
{
    MLME_QUEUE &queue = pAd->Mlme.Queue;
    if (ate_running(pAd) || !can_enqueue_received_frame(pAd, frame, len))
        return false;
    if (MlmeQueueFull(&queue, FALSE)) {
        MlmeWakeUp(pAd);
        return false;
    }
    if (is_deauth_to_zero_address(frame)) {
        LOG(LOG_MGMT, LOG_WARN, "%s(): receiving DEAUTH with (DA/BSSID) all zero mac addr, skip \n", __func__);
        return false;
    }

    APCLI_ENTRY *link = find_link_of_frame(pAd, frame);
    u32 machine, msg_type;
    if (!select_machine_and_record_beacon(pAd, {frame, len}, link, &machine, &msg_type)) {
        LOG(LOG_MGMT, LOG_WARN, "%s(): un-recongnized mgmt->subtype=%d, STA-%pM\n", __func__, frame[0] >> 4,
            frame + ADDR2_AT);
        return false;
    }

    const u32 priv = get_receiver_priv_or_zero(pAd, link, frame + ADDR1_AT);
    {
        BhLock guard{queue.Lock};
        MLME_QUEUE_ELEM *elem = enqueue_mlme_message(queue, machine, msg_type, len, frame);
        if (!elem)
            return false;
        elem->IsReceived = TRUE;
        elem->TimeStamp = 0; // this code can't read the chip's TSF timer
        os_move_mem(elem->RxSignal, signal, sizeof elem->RxSignal);
        elem->Signal = u8(signal[SNR_AT]);
        elem->Channel = signal[CHANNEL_AT] ? u8(signal[CHANNEL_AT]) : HcGetRadioChannel(pAd);
        elem->Wcid = wcid;
        elem->OpMode = op_mode;
        elem->RxPhyMode = phy_mode;
        elem->Priv = priv;
    }
    MlmeWakeUp(pAd);
    return true;
}
