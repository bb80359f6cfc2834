#include "ql_wifi/embedded/common/frames/mgmt_frame.h"

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

u32 MakeOutgoingFrame(u8 *buffer, std::initializer_list<FramePiece> pieces)
{
    u32 total = 0;
    for (const FramePiece &piece : pieces) {
        if (piece.length)
            os_move_mem(buffer + total, piece.data, piece.length);
        total += piece.length;
    }
    return total;
}

void MgtMacHeaderInit(VSMP_ADAPTER *pAd, FrameHeader *header, FrameKind kind, u8 to_ds, const u8 *da, const u8 *sa,
                      const u8 *bssid)
{
    MgtMacHeaderInitExt(pAd, header, kind, to_ds, da, sa, bssid);
}

void MgtMacHeaderInitExt(VSMP_ADAPTER *, FrameHeader *header, FrameKind kind, u8 to_ds, const u8 *addr1,
                         const u8 *addr2, const u8 *addr3)
{
    os_zero_mem(header, sizeof *header);
    header->fc0 = u8(u32(kind) << 4);
    header->fc1 = to_ds;
    os_move_mem(header->addr1, addr1, ADDR_LEN);
    os_move_mem(header->addr2, addr2, ADDR_LEN);
    os_move_mem(header->addr3, addr3, ADDR_LEN);
}

// --- send functions --------------------------------------------------------------------------------------------------
FrameSender find_own_addresses_for_peer(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    if (!entry->wdev)
        return {};
    if (entry->EntryType == ENTRY_TYPE_APCLI_ROOT)
        return {entry->wdev->if_addr, entry->bssid};
    if (entry->EntryType != ENTRY_TYPE_REPEATER_CLI)
        return {entry->wdev->if_addr, entry->wdev->bssid};
    if (!pAd->pRepeaterCliPool || entry->ReptCliIdx == CLI_IDX_NONE)
        return {};
    return {pAd->pRepeaterCliPool[entry->ReptCliIdx].FakeMac, entry->bssid};
}

FramePiece empty_mmie_if_protected(const WDEV &bss)
{
    static constexpr u8 proof[18] = {IE_MMIE, sizeof proof - 2};
    return {proof, bss.SecConfig.PmfCfg.MFPC ? u32(sizeof proof) : 0};
}

Status build_and_send_mgmt_frame(VSMP_ADAPTER *pAd, u8 queue, std::initializer_list<FramePiece> pieces)
{
    u32 length = 0;
    for (const FramePiece &piece : pieces)
        length += piece.length;
    u8 *frame;
    if (os_alloc_mem(pAd, &frame, length) != STATUS_OK)
        return STATUS_NO_RESOURCE;
    MakeOutgoingFrame(frame, pieces);
    const Status status = queue_mgmt_frame(pAd, queue, frame, length);
    os_free_mem(frame);
    return status;
}

Status queue_deauth_or_disassoc_frame(VSMP_ADAPTER *pAd, const DeauthOrDisassoc &frame)
{
    if (!frame.from.addr)
        return STATUS_FAIL;
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, frame.kind, 0, frame.to, frame.from.addr, frame.from.bssid);
    const le16 reason = frame.reason;
    return build_and_send_mgmt_frame(pAd, frame.queue, {{&header, sizeof header}, {&reason, sizeof reason}});
}

void send_deauth_or_disassoc_frame(VSMP_ADAPTER *pAd, const DeauthOrDisassoc &frame)
{
    ignore_failure(queue_deauth_or_disassoc_frame(pAd, frame));
}

Status send_action_frame(VSMP_ADAPTER *pAd, const u8 *to, FrameSender from, const ActionFrame &action)
{
    if (!from.addr)
        return STATUS_FAIL;
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, FrameKind::Action, 0, to, from.addr, from.bssid);
    const WDEV *bss = header.is_group_addressed() ? WdevSearchByAddress(pAd, from.addr) : nullptr;
    return build_and_send_mgmt_frame(pAd, action.queue,
                                     {{&header, sizeof header},
                                      {&action.category, 1},
                                      {&action.action, 1},
                                      {action.body, action.length},
                                      bss ? empty_mmie_if_protected(*bss) : FramePiece{}});
}

Status send_action_frame(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *to, const ActionFrame &action)
{
    return send_action_frame(pAd, to->Addr, find_own_addresses_for_peer(pAd, to), action);
}

// --- null frames -----------------------------------------------------------------------------------------------------
struct QosNullFrame {
    FrameHeader header;
    u8 qos_control[2]; // frames without QoS do not contain this field
};
WIRE_SIZE(QosNullFrame, 26);

static constexpr u8 QOS_EOSP = 0x10;

static void send_null_frame(VSMP_ADAPTER *pAd, u8 queue, QosNullFrame *frame, u8 fc1, u8 qos, u8 qos_control)
{
    frame->header.fc0 = qos ? FC_QOS_NULL : FC_NULL_DATA;
    frame->header.fc1 = fc1;
    frame->qos_control[0] = qos_control;
    frame->qos_control[1] = 0;
    MiniportMMRequest(pAd, queue, frame, qos ? sizeof *frame : sizeof frame->header);
}

void VsmpEnqueueNullFrame(VSMP_ADAPTER *pAd, const u8 *addr, u8 rate, u8 aid, u8 apidx, u8 qos, u8 eosp,
                          u8 user_priority)
{
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, addr);
    if (!entry || entry->EntryType != ENTRY_TYPE_STA_CLIENT || apidx >= MAX_MBSSID_NUM)
        return;
    const WDEV &wdev = pAd->ApCfg.MBSSID[apidx].wdev;
    QosNullFrame frame;
    MgtMacHeaderInit(pAd, &frame.header, {}, 0, addr, wdev.if_addr, wdev.bssid);
    LOG(LOG_MGMT, LOG_INFO, "send NULL Frame @%d Mbps to AID#%d...\n", RateIdToMbps[rate < 12 ? rate : 0], aid & 0x3F);
    send_null_frame(pAd, QID_VO, &frame, FC1_FROM_DS, qos, u8(user_priority | (eosp ? QOS_EOSP : 0)));
}

bool ApCliVSMPSendNullFrame(VSMP_ADAPTER *pAd, u8, u8 qos, const MAC_TABLE_ENTRY *entry, u8 power_mgmt)
{
    const FrameSender from = find_own_addresses_for_peer(pAd, entry);
    const bool closed = !entry->pApCli || entry->pApCli->wdev.PortSecured == PORT_NOT_SECURED ||
                        pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_NOT_SECURED;
    if (!from.addr || closed)
        return false;
    QosNullFrame frame;
    MgtMacHeaderInit(pAd, &frame.header, {}, 0, entry->Addr, from.addr, from.bssid);
    send_null_frame(pAd, QID_BE, &frame, u8(FC1_TO_DS | (power_mgmt ? FC1_POWER_MGMT : 0)), qos, 0);
    return true;
}

// --- requests to the state machines of the client links --------------------------------------------------------------
void AssocParmFill(VSMP_ADAPTER *, MLME_ASSOC_REQ *req, const u8 *addr, u16 capability, u32 timeout, u16 listen_intv)
{
    constexpr u16 of_stations = 0x0533; // capabilities that a station announces
    os_move_mem(req->Addr, addr, ADDR_LEN);
    req->CapabilityInfo = capability & of_stations;
    req->ListenIntv = listen_intv;
    req->Timeout = timeout;
}

void DisassocParmFill(VSMP_ADAPTER *, MLME_DISASSOC_REQ *req, const u8 *addr, u16 reason)
{
    os_move_mem(req->Addr, addr, ADDR_LEN);
    req->Reason = reason;
}
