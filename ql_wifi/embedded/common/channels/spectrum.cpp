#include "ql_wifi/embedded/common/channels/spectrum.h"

#include "ql_wifi/embedded/ap/client/apcli_csa.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/power/rssi.h"
#include "ql_wifi/embedded/common/power/tx_power.h"
#include "ql_wifi/embedded/common/power/tx_power_cfg.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>
#include <cstdlib>

// --- tables of our requests -----------------------------------------------------------------------------------------
namespace {

using TablePointer = SPECTRUM_REQ_TAB *SpectrumManagement::*;

template <TablePointer Table>
constexpr const char *request_table_name =
    Table == &SpectrumManagement::pMeasureReqTab ? "pMeasureReqTab" : "pTpcReqTab";

template <TablePointer Table>
Status alloc_request_table(VSMP_ADAPTER *pAd, const char *caller)
{
    pAd->*Table = os_alloc_zeroed<SPECTRUM_REQ_TAB>(pAd);
    if (pAd->*Table)
        return STATUS_OK;
    LOG(LOG_MGMT, LOG_ERROR, "%s Fail to alloc memory for pAd->CommonCfg.%s.\n", caller, request_table_name<Table>);
    return STATUS_FAIL;
}

template <TablePointer Table>
void free_request_table(VSMP_ADAPTER *pAd)
{
    SPECTRUM_REQ_TAB *table;
    {
        BhLock guard{pAd->SpectrumReqLock};
        table = pAd->*Table;
        pAd->*Table = nullptr;
    }
    if (table)
        os_free_mem(table);
}

SPECTRUM_REQ **bucket_of(SPECTRUM_REQ_TAB *table, u8 token) { return &table->Bucket[token % SPECTRUM_REQ_NUM]; }

SPECTRUM_REQ *find_spectrum_request_locked(SPECTRUM_REQ_TAB *table, u8 token)
{
    SPECTRUM_REQ *entry = *bucket_of(table, token);
    while (entry && entry->Token != token)
        entry = entry->pNext;
    return entry;
}

void remove_spectrum_request_locked(SPECTRUM_REQ_TAB *table, SPECTRUM_REQ *entry)
{
    SPECTRUM_REQ **link = bucket_of(table, entry->Token);
    while (*link != entry)
        link = &(*link)->pNext;
    *link = entry->pNext;
    os_zero_mem(entry, sizeof *entry);
    table->Count--;
}

// Returns the first entry that is free, or whose request has waited for a report for more than 500 ticks. Null: the
// table is full.
SPECTRUM_REQ *get_free_or_expired_request_slot(SPECTRUM_REQ_TAB *table, u32 now)
{
    constexpr u32 patience = 500; // ticks
    for (SPECTRUM_REQ &entry : table->Entry) {
        if (entry.Valid && s32(entry.InsertTime + patience - now) < 0)
            remove_spectrum_request_locked(table, &entry);
        if (!entry.Valid)
            return &entry;
    }
    return nullptr;
}

SPECTRUM_REQ *add_spectrum_request_locked(SPECTRUM_REQ_TAB *table, u8 token)
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    SPECTRUM_REQ *entry = get_free_or_expired_request_slot(table, now);
    if (!entry)
        return nullptr;
    entry->InsertTime = now;
    entry->Valid = TRUE;
    entry->Token = token;
    SPECTRUM_REQ **end = bucket_of(table, token);
    while (*end)
        end = &(*end)->pNext;
    *end = entry;
    table->Count++;
    return entry;
}

// Returns the table. Logs an error and returns null if the table was not allocated.
template <TablePointer Table>
SPECTRUM_REQ_TAB *get_request_table(VSMP_ADAPTER *pAd, const char *caller)
{
    if (!(pAd->*Table))
        LOG(LOG_MGMT, LOG_ERROR, "%s: %s doesn't exist.\n", caller, request_table_name<Table>);
    return pAd->*Table;
}

template <TablePointer Table>
SPECTRUM_REQ *find_spectrum_request(VSMP_ADAPTER *pAd, u8 token, const char *caller)
{
    BhLock guard{pAd->SpectrumReqLock};
    SPECTRUM_REQ_TAB *table = get_request_table<Table>(pAd, caller);
    return table ? find_spectrum_request_locked(table, token) : nullptr;
}

template <TablePointer Table>
SPECTRUM_REQ *find_or_add_spectrum_request(VSMP_ADAPTER *pAd, u8 token, const char *caller)
{
    BhLock guard{pAd->SpectrumReqLock};
    SPECTRUM_REQ_TAB *table = get_request_table<Table>(pAd, caller);
    if (!table)
        return nullptr;
    if (SPECTRUM_REQ *waits = find_spectrum_request_locked(table, token))
        return waits;
    SPECTRUM_REQ *entry = add_spectrum_request_locked(table, token);
    if (!entry)
        LOG(LOG_MGMT, LOG_ERROR, "%s: %s tab full.\n", caller, request_table_name<Table>);
    return entry;
}

template <TablePointer Table>
void remove_spectrum_request(VSMP_ADAPTER *pAd, u8 token, const char *caller)
{
    BhLock guard{pAd->SpectrumReqLock};
    SPECTRUM_REQ_TAB *table = get_request_table<Table>(pAd, caller);
    if (!table)
        return;
    if (table->Count == 0)
        LOG(LOG_MGMT, LOG_ERROR, "%s empty.\n", request_table_name<Table>);
    else if (SPECTRUM_REQ *entry = find_spectrum_request_locked(table, token))
        remove_spectrum_request_locked(table, entry);
}

constexpr TablePointer MEASURE = &SpectrumManagement::pMeasureReqTab, TPC = &SpectrumManagement::pTpcReqTab;

} // namespace

Status MeasureReqTabInit(VSMP_ADAPTER *pAd) { return alloc_request_table<MEASURE>(pAd, __func__); }
void MeasureReqTabExit(VSMP_ADAPTER *pAd) { free_request_table<MEASURE>(pAd); }
Status TpcReqTabInit(VSMP_ADAPTER *pAd) { return alloc_request_table<TPC>(pAd, __func__); }
void TpcReqTabExit(VSMP_ADAPTER *pAd) { free_request_table<TPC>(pAd); }

SPECTRUM_REQ *MeasureReqLookUp(VSMP_ADAPTER *pAd, u8 token)
{
    return find_spectrum_request<MEASURE>(pAd, token, __func__);
}
SPECTRUM_REQ *TpcReqLookUp(VSMP_ADAPTER *pAd, u8 token) { return find_spectrum_request<TPC>(pAd, token, __func__); }
SPECTRUM_REQ *MeasureReqInsert(VSMP_ADAPTER *pAd, u8 token)
{
    return find_or_add_spectrum_request<MEASURE>(pAd, token, __func__);
}
SPECTRUM_REQ *TpcReqInsert(VSMP_ADAPTER *pAd, u8 token)
{
    return find_or_add_spectrum_request<TPC>(pAd, token, __func__);
}
void MeasureReqDelete(VSMP_ADAPTER *pAd, u8 token) { remove_spectrum_request<MEASURE>(pAd, token, __func__); }
void TpcReqDelete(VSMP_ADAPTER *pAd, u8 token) { remove_spectrum_request<TPC>(pAd, token, __func__); }

// --- frames that we send --------------------------------------------------------------------------------------------
namespace {

enum : u8 { ACT_MEASURE_REQ = 0, ACT_MEASURE_REP = 1, ACT_TPC_REQ = 2, ACT_TPC_REP = 3, ACT_CHANNEL_SWITCH = 4 };

// Returns the sender addresses for frames to a peer: those of the peer's interface, or the card's own address if the
// station table lacks the peer.
FrameSender find_own_addresses_for_peer(VSMP_ADAPTER *pAd, const u8 *peer)
{
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, peer);
    return entry ? find_own_addresses_for_peer(pAd, entry) : FrameSender{pAd->CurrentAddress, pAd->CurrentAddress};
}

template <Wire Body>
void send_spectrum_action(VSMP_ADAPTER *pAd, const u8 *peer, u8 action, const Body &body, const char *caller,
                          std::span<const u8> more = {})
{
    const FrameSender from = find_own_addresses_for_peer(pAd, peer);
    if (!from.addr)
        return;
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, FrameKind::Action, 0, peer, from.addr, from.bssid);
    const u8 head[] = {CATEGORY_SPECTRUM, action};
    const Status status = build_and_send_mgmt_frame(
        pAd, 0, {{&header, sizeof header}, {head, sizeof head}, {&body, sizeof body}, {more.data(), u32(more.size())}});
    if (status == STATUS_NO_RESOURCE)
        LOG(LOG_MGMT, LOG_TRACE, "%s() allocate memory failed \n", caller);
}

} // namespace

void EnqueueMeasurementRep(VSMP_ADAPTER *pAd, const u8 *peer, u8 token, u8 measure_token, u8 mode, u8 type,
                           std::span<const u8> report)
{
    const struct {
        u8 token, id, length, measure_token, mode, type;
    } body{token, IE_MEASURE_REPORT, u8(3 + report.size()), measure_token, mode, type};
    send_spectrum_action(pAd, peer, ACT_MEASURE_REP, body, __func__, report);
}

Status EnqueueTPCReq(VSMP_ADAPTER *pAd, const u8 *peer, u8 token, FrameSender from)
{
    const u8 body[] = {token, IE_TPC_REQUEST, 0};
    if (!from.addr)
        from = find_own_addresses_for_peer(pAd, peer);
    if (!from.addr)
        return STATUS_FAIL;
    const Status status = send_action_frame(pAd, peer, from, {CATEGORY_SPECTRUM, ACT_TPC_REQ, body, sizeof body});
    if (status == STATUS_NO_RESOURCE)
        LOG(LOG_MGMT, LOG_TRACE, "%s() allocate memory failed \n", __func__);
    return status;
}

void EnqueueTPCRep(VSMP_ADAPTER *pAd, const u8 *peer, u8 token, u8 power, u8 link_margin)
{
    const struct {
        u8 token, id, length, power, link_margin;
    } body{token, IE_TPC_REPORT, 2, power, link_margin};
    send_spectrum_action(pAd, peer, ACT_TPC_REP, body, __func__);
}

// --- frames that we receive -----------------------------------------------------------------------------------------
namespace {

constexpr u32 TOKEN_AT = 26, ELEMENTS_AT = 27;
constexpr u32 SWITCH_AT = 26; // a channel switch announcement has no dialog token

enum : u8 { REPORT_BASIC = 0, REPORT_CCA = 1, REPORT_RPI = 2 };
struct MeasureReport {
    u8 token, mode, type;
    u8 channel, start[8], duration[2];
    // In a basic report: bitmap of what the station has detected, such as MAP_RADAR. In an RPI histogram: the first of
    // eight densities
    u8 map;
};
WIRE_SIZE(MeasureReport, 15);
constexpr u8 MAP_RADAR = 0x08;

// Returns the minimum length of an element's body. A shorter element lacks fields and is ignored.
u32 min_element_length(const FrameElement &element)
{
    switch (element.id) {
    case IE_TPC_REPORT:
        return 2;
    case IE_CHANNEL_SWITCH:
    case IE_MEASURE_REQUEST:
        return 3;
    case IE_MEASURE_REPORT: {
        const u8 type = FrameView{element.body}.byte(2);
        return type <= REPORT_CCA ? sizeof(MeasureReport) : type == REPORT_RPI ? sizeof(MeasureReport) + 7 : 3;
    }
    default:
        return 0;
    }
}

// Returns the last complete element with this id. The element is not valid if the frame has none.
FrameElement find_last_complete_element(const MLME_QUEUE_ELEM *elem, u32 from, u8 id)
{
    FrameElement found{};
    FrameView rest = FrameView{{elem->Msg, elem->MsgLen}}.from(from);
    for (FrameElement next = next_element(&rest); next.valid(); next = next_element(&rest))
        if (next.id == id && next.body.size() >= min_element_length(next))
            found = next;
    return found;
}

// Returns the station table entry of a frame's sender. Null: the sender is not associated, or its port is closed. The
// frame must then be ignored, because it could change our channel or transmit power.
MAC_TABLE_ENTRY *find_authorized_sender(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *elem)
{
    MAC_TABLE_ENTRY *entry = find_action_sender(pAd, elem);
    const bool is_in =
        entry && entry->Sst == SST_ASSOC && pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_SECURED;
    return is_in ? entry : nullptr;
}

void refuse_measurement_request(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    const FrameElement request = find_last_complete_element(elem, ELEMENTS_AT, IE_MEASURE_REQUEST);
    if (request.valid())
        EnqueueMeasurementRep(pAd, elem->Msg + ADDR2_AT, elem->Msg[TOKEN_AT], request.body[0], MEASURE_INCAPABLE,
                              request.body[2], {});
}

// Handles radar that a peer reports. On a channel in use, this has the same effect as radar that our own detector
// found. On any other channel, the non-occupancy period begins, but only if we requested the report: otherwise a peer
// could close all channels.
void handle_radar_in_measure_report(VSMP_ADAPTER *pAd, u8 channel, bool was_asked)
{
    if (handle_radar_reported_by_station(pAd, channel) || !was_asked)
        return;
    if (const CHANNEL_ENTRY *entry = find_channel_entry(pAd, channel); entry && entry->DfsReq)
        start_non_occupancy(pAd, channel, BW_20);
}

void handle_measure_report(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    const FrameElement element = find_last_complete_element(elem, ELEMENTS_AT, IE_MEASURE_REPORT);
    if (!element.valid()) {
        LOG(LOG_MGMT, LOG_TRACE, "Invalid Measurement Report Frame.\n");
        return;
    }
    const u8 token = elem->Msg[TOKEN_AT];
    if (!find_authorized_sender(pAd, elem) || (token && !MeasureReqLookUp(pAd, token)))
        return;
    if (token)
        MeasureReqDelete(pAd, token);
    if (element.body[2] != REPORT_BASIC)
        return;
    MeasureReport report;
    os_move_mem(&report, element.body.data(), sizeof report);
    if (report.map & MAP_RADAR)
        handle_radar_in_measure_report(pAd, report.channel, token != 0);
}

bool is_tpc_enabled(const VSMP_ADAPTER *pAd)
{
    if (!pAd->CommonCfg.b80211TPC)
        LOG(LOG_MGMT, LOG_TRACE, "%s(): (X) b80211TPC=%d\n", "PeerSpectrumAction", pAd->CommonCfg.b80211TPC);
    return pAd->CommonCfg.b80211TPC;
}

void handle_tpc_request(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    if (!is_tpc_enabled(pAd) || !find_last_complete_element(elem, ELEMENTS_AT, IE_TPC_REQUEST).valid())
        return;
    s8 rssi[4];
    for (u8 chain = 0; chain < std::size(rssi); chain++)
        rssi[chain] = ConvertToRssi(pAd, elem->RxSignal, chain, elem->Channel);
    // Peers expect the link margin 0. The division returns 0 for every signal above -100 dBm.
    const s8 margin = VSMPMaxRssi(pAd, rssi[0], rssi[1], rssi[2], rssi[3]) / 100;
    EnqueueTPCRep(pAd, elem->Msg + ADDR2_AT, elem->Msg[TOKEN_AT],
                  GetMaxTxPwr(pAd, HcGetBandByChannel(pAd, elem->Channel)), u8(margin));
}

void handle_tpc_report(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    const FrameElement report = find_last_complete_element(elem, ELEMENTS_AT, IE_TPC_REPORT);
    const MAC_TABLE_ENTRY *entry = find_authorized_sender(pAd, elem);
    if (!is_tpc_enabled(pAd) || !report.valid() || !entry)
        return;
    const u8 token = elem->Msg[TOKEN_AT];
    const s8 power = s8(report.body[0]), margin = s8(report.body[1]);
    if (TpcReqLookUp(pAd, token)) {
        TpcReqDelete(pAd, token);
        LOG(LOG_MGMT, LOG_TRACE, "%s: DialogToken=%x, TxPwr=%d, LinkMargin=%d\n", "PeerSpectrumAction", token, power,
            margin);
    }
    const s8 most = s8(2 * std::clamp(power - margin, -64, 31));
    LOG(LOG_MGMT, LOG_TRACE, "%s: MaxTxPower = %d (unit: 0.5 dBm)\n", "PeerSpectrumAction", most);
    TxPowerTpcFeatureCtrl(pAd, entry->wdev, most);
}

// Switches the band of a client link to the channel that the root access point announces. If stations may not send
// until the switch, the band switches at once. Otherwise, a switch that is more than 10 beacons away is ignored,
// because the access point repeats the announcement.
void handle_csa_frame(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    const FrameElement announcement = find_last_complete_element(elem, SWITCH_AT, IE_CHANNEL_SWITCH);
    if (!announcement.valid()) {
        LOG(LOG_MGMT, LOG_TRACE, "Invalid Channel Switch Action Frame.\n");
        return;
    }
    const MAC_TABLE_ENTRY *root = find_authorized_sender(pAd, elem);
    const std::span<const u8> move = announcement.body;
    if (root && root->EntryType == ENTRY_TYPE_APCLI_ROOT && root->wdev && is_csa_due_soon(move[0], move[2]))
        switch_to_root_ap_channel(pAd, root->wdev, move[1]);
}

} // namespace

void PeerSpectrumAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    static constexpr STATE_MACHINE_FUNC kByAction[] = {refuse_measurement_request, handle_measure_report,
                                                       handle_tpc_request, handle_tpc_report, handle_csa_frame};
    static_assert(std::size(kByAction) == ACT_CHANNEL_SWITCH + 1);
    if (pAd->CommonCfg.IEEE80211H != 1 || elem->MsgLen < ELEMENTS_AT)
        return;
    const u8 action = elem->Msg[ACTION_AT];
    if (action < std::size(kByAction))
        kByAction[action](pAd, elem);
}
