#include "ql_wifi/embedded/common/frames/action.h"

#include "ql_wifi/embedded/ap/channel/ap_coexist.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/regulatory.h"
#include "ql_wifi/embedded/common/channels/spectrum.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

void store_operating_mode(MAC_TABLE_ENTRY *entry, u8 mode)
{
    entry->OpModeNotifyValid = TRUE;
    entry->OpModeChannelWidth = mode & 3;
    entry->OpModeRxNss = mode >> 4 & 7;
    entry->OpModeRxNssType = 0;
}

void start_40mhz_restore_timer(VSMP_ADAPTER *pAd)
{
    const u32 ms = 1000 * pAd->CommonCfg.Dot11BssWidthChanTranDelay + 5000;
    if (pAd->CoexFlags & COEX_FALLBACK_RUNNING) {
        LOG(LOG_MGMT, LOG_TRACE, "Already fallback to 20MHz, Extend the timeout of Bss2040CoexistTimer!");
        VSMPModTimer(&pAd->Bss2040CoexistTimer, ms);
        return;
    }
    LOG(LOG_MGMT, LOG_TRACE, "Fire the Bss2040CoexistTimer with timeout=%ld!", ms);
    pAd->CoexFlags |= COEX_FALLBACK_RUNNING;
    VSMPSetTimer(&pAd->Bss2040CoexistTimer, ms);
}

namespace {

enum : u8 { HT_NOTIFY_WIDTH = 0, HT_SM_POWER_SAVE = 1, HT_PSMP = 2, HT_PCO_1 = 3, HT_PCO_2 = 4 };
enum : u8 { VHT_COMPRESSED_BF = 0, VHT_OPERATING_MODE = 2 };
enum : u8 { MMPS_STATIC = 0, MMPS_DYNAMIC = 1, MMPS_OFF = 3 };

FrameView frame_view_of(const MLME_QUEUE_ELEM *elem) { return {{elem->Msg, elem->MsgLen}}; }

// --- HT -------------------------------------------------------------------------------------------------------------
void handle_channel_width_notice(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u8 wide)
{
    constexpr u8 anything = 0, only_20 = BW_20 + 1;
    entry->MaxRxWidth = wide ? anything : only_20;
    update_peer_operating_mode(pAd, entry);
}

void handle_sm_power_save(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u8 control)
{
    enum : u8 { ENABLED = 0x1, DYNAMIC = 0x2 };
    const u8 mode = !(control & ENABLED) ? MMPS_OFF : control & DYNAMIC ? MMPS_DYNAMIC : MMPS_STATIC;
    if (entry->MmpsMode != mode) {
        entry->MmpsMode = mode;
        AsicSetSMPS(pAd, entry->wcid, u8(mode == MMPS_DYNAMIC));
        constexpr RA_PARAM what{.Type = RA_PARAM_SMPS};
        RAParamUpdate(pAd, entry, &what);
    }
    LOG(LOG_MGMT, LOG_TRACE, "Wcid(%d) MIMO PS = %d", entry->wcid, mode);
}

void PeerHTAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    const FrameView frame = frame_view_of(elem);
    MAC_TABLE_ENTRY *entry = find_action_sender(pAd, elem);
    if (!entry || !frame.has(ACTION_BODY_AT + 1))
        return;
    const u8 action = frame.byte(ACTION_AT), value = frame.byte(ACTION_BODY_AT);
    switch (action) {
    case HT_NOTIFY_WIDTH:
        return handle_channel_width_notice(pAd, entry, value);
    case HT_SM_POWER_SAVE:
        return handle_sm_power_save(pAd, entry, value);
    case HT_PCO_1:
    case HT_PCO_2:
        return;
    default:
        LOG(LOG_MGMT, LOG_WARN, "%s(): Unknown HT Action:%d", __func__, action);
    }
}

// --- VHT ------------------------------------------------------------------------------------------------------------
void PeerVHTAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    const FrameView frame = frame_view_of(elem);
    MAC_TABLE_ENTRY *entry = find_action_sender(pAd, elem);
    if (!entry || !frame.has(ACTION_BODY_AT + 1))
        return;
    if (frame.byte(ACTION_AT) == VHT_COMPRESSED_BF) {
        LOG(LOG_MGMT, LOG_TRACE, "VHT Action - Compressed Beamforming");
        hex_dump("VHT Compressed BF", elem->Msg, elem->MsgLen);
    }
    if (frame.byte(ACTION_AT) != VHT_OPERATING_MODE)
        return;
    const u8 mode = frame.byte(ACTION_BODY_AT), width = mode & 3, streams = mode >> 4 & 7,
             is_for_beamforming = mode >> 7;
    hex_dump("OperatingModeNotify", elem->Msg, elem->MsgLen);
    LOG(LOG_MGMT, LOG_TRACE, "\t RxNssType=%d, RxNss=%d, ChBW=%d", is_for_beamforming, streams, width);
    if (!is_for_beamforming)
        store_operating_mode(entry, mode);
    update_peer_operating_mode(pAd, entry);
}

// --- 20/40 MHz coexistence on 2.4 GHz -------------------------------------------------------------------------------
constexpr u8 COEX_NARROW = COEX_40M_INTOLERANT | COEX_20M_REQUEST;

// Returns the channels in the 20/40 BSS Intolerant Channel Report. If the frame ends before the report does, the list
// ends with the frame.
std::span<const u8> find_intolerant_channels(FrameView frame)
{
    constexpr u32 report_at = 29;
    constexpr u8 intolerant_channels = 73;
    // This length counts the operating class (one byte) and the channels that follow it.
    const u8 length = frame.byte(report_at + 1);
    if (frame.byte(report_at) != intolerant_channels || length < 2)
        return {};
    const std::span<const u8> channels = frame.from(report_at + 3).left;
    return channels.first(std::min<std::size_t>(channels.size(), length - 1u));
}

bool overlaps_intolerant_channels(VSMP_ADAPTER *pAd, WDEV *wdev, std::span<const u8> channels)
{
    COEX_RANGE range;
    if (channels.empty())
        return false;
    if (!GetBssCoexEffectedChRange(pAd, wdev, &range, wdev->channel))
        return true;
    const u8 first = pAd->ChannelList[range.first].Channel, last = pAd->ChannelList[range.last].Channel;
    for (const u8 channel : channels) {
        LOG(LOG_MGMT, LOG_TRACE, "\t%d", channel);
        if (channel < first || channel > last)
            continue;
        LOG(LOG_MGMT, LOG_TRACE, "Found Intolerant channel in effect range=%d!", channel);
        return true;
    }
    return false;
}

// Returns the coexistence bits (COEX_*) of a frame that requires 20 MHz. Returns 0 if the frame does not require 20
// MHz.
u8 find_20mhz_reason(VSMP_ADAPTER *pAd, WDEV *wdev, FrameView frame)
{
    constexpr u32 information_at = 28;
    const u8 information = frame.byte(information_at);
    if (information & COEX_NARROW) {
        LOG(LOG_MGMT, LOG_TRACE, "BSS_2040_COEXIST: BSS20WidthReq=%d, Intolerant40=%d!",
            (information & COEX_20M_REQUEST) != 0, (information & COEX_40M_INTOLERANT) != 0);
        return information;
    }
    const bool must_narrow = overlaps_intolerant_channels(pAd, wdev, find_intolerant_channels(frame));
    LOG(LOG_MGMT, LOG_TRACE, "After CoexChRange Check, bNeedFallBack=%d!", must_narrow);
    return must_narrow ? information | COEX_NARROW : 0;
}

void apply_coexistence_width(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const u8 coex = pAd->BSSCoexist2040;
    LOG(LOG_MGMT, LOG_TRACE, "DTIM Period reached, BSS20WidthReq=%d, Intolerant40=%d!", (coex & COEX_20M_REQUEST) != 0,
        (coex & COEX_40M_INTOLERANT) != 0);
    pAd->CoexFlags &= u8(~COEX_WIDTH_CHANGED);
    narrow_or_restore_ht_width(wdev, coex & COEX_NARROW);
    LOG(LOG_MGMT, LOG_TRACE, "\tNow RecomWidth=%d, ExtChanOffset=%d", wlan_operate_get_ht_bw(wdev),
        wlan_operate_get_ext_cha(wdev));
    pAd->CoexFlags |= COEX_WIDTH_SETTLED;
    LOG(LOG_MGMT, LOG_TRACE, "%s, ACTION_BSS_2040_COEXIST Update Beacon for idx:%d", "PeerPublicAction",
        wdev->func_idx);
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
}

void PeerPublicAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    constexpr u8 coexistence = 0, everybody = 0;
    constexpr u32 shortest = 29;
    const FrameView frame = frame_view_of(elem);
    if (frame.byte(ACTION_AT) != coexistence)
        return;
    if (elem->Wcid >= HcGetMaxStaNum(pAd)) {
        LOG(LOG_MGMT, LOG_ERROR, "%s, Wrong Wcid:%d !!! need to check the root cause!!!!", __func__, elem->Wcid);
        return;
    }
    if (!frame.has(shortest)) {
        LOG(LOG_MGMT, LOG_ERROR, "ACTION - 20/40 BSS Coexistence Management Frame length too short! len = %ld!",
            elem->MsgLen);
        return;
    }
    hex_dump("CoexistenceMgmtFrame", elem->Msg, elem->MsgLen);
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    if (!cfg.bBssCoexEnable || cfg.bForty_Mhz_Intolerant) {
        LOG(LOG_MGMT, LOG_TRACE, "20/40 BSS CoexMgmt=%d, bForty_Mhz_Intolerant=%d, ignore this action!!",
            cfg.bBssCoexEnable, cfg.bForty_Mhz_Intolerant);
        return;
    }
    const MAC_TABLE_ENTRY *entry = find_action_sender(pAd, elem);
    if (!entry || entry->EntryType != ENTRY_TYPE_STA_CLIENT || entry->Sst != SST_ASSOC)
        return;
    // Ignores stations on 5 GHz: 40 MHz disturbs no other network there, and the frame may be forged.
    if (is_5g_channel(entry->wdev->channel))
        return;
    const u8 reason = find_20mhz_reason(pAd, entry->wdev, frame);
    if (!reason)
        return;

    pAd->BSSCoexist2040 = reason;
    pAd->CoexFlags |= COEX_WIDTH_CHANGED;
    start_40mhz_restore_timer(pAd);
    for (u8 bss = 0; bss < pAd->ApCfg.BssidNum; bss++)
        SendBSS2040CoexistMgmtAction(pAd, everybody, bss, FALSE);
    apply_coexistence_width(pAd, entry->wdev);
}

// --- other categories -----------------------------------------------------------------------------------------------
void PeerReservedAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *elem)
{
    LOG(LOG_MGMT, LOG_TRACE, "Rcv reserved category(%d) Action Frame", elem->Msg[CATEGORY_AT]);
    hex_dump("Reserved Action Frame", elem->Msg, elem->MsgLen);
}

void PeerBAAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    static constexpr STATE_MACHINE_FUNC kByAction[] = {PeerAddBAReqAction, PeerAddBARspAction, PeerDelBAAction};
    const u8 action = frame_view_of(elem).byte(ACTION_AT);
    if (action < std::size(kByAction))
        kByAction[action](pAd, elem);
}

// Handles a received action frame, unless the highest bit of its category is set. This bit marks one of our own frames,
// which the peer did not understand and has returned.
template <STATE_MACHINE_FUNC Handle>
void handle_action_unless_returned(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    constexpr u8 returned = 0x80;
    const FrameView frame = frame_view_of(elem);
    if (frame.has(CATEGORY_AT + 1) && !(frame.byte(CATEGORY_AT) & returned))
        Handle(pAd, elem);
}

constexpr StateMachineRow kActions[] = {
    {0, ACT_MSG_PEER_SPECTRUM, handle_action_unless_returned<PeerSpectrumAction>},
    {0, ACT_MSG_PEER_DLS, handle_action_unless_returned<PeerReservedAction>},
    {0, ACT_MSG_PEER_BA, handle_action_unless_returned<PeerBAAction>},
    {0, ACT_MSG_PEER_PUBLIC, handle_action_unless_returned<PeerPublicAction>},
    {0, ACT_MSG_PEER_HT, handle_action_unless_returned<PeerHTAction>},
    {0, ACT_MSG_PMF_PEER, handle_action_unless_returned<PMF_PeerAction>},
    {0, ACT_MSG_PEER_VHT, handle_action_unless_returned<PeerVHTAction>},
    {0, ACT_MSG_MLME_ADDBA, MlmeADDBAAction},
    {0, ACT_MSG_MLME_DELBA, MlmeDELBAAction},
    {0, ACT_MSG_MLME_DELBA_2, MlmeDELBAAction},
};

// Sends an action frame from a BSS to one of its stations, or to all stations if wcid is 0. no_memory: log message for
// the case that there is no memory.
template <Wire Body>
void send_bss_action_frame(VSMP_ADAPTER *pAd, u8 wcid, u8 bss_idx, u8 category, u8 action, const Body &body,
                           const char *no_memory)
{
    if (wcid >= MAX_LEN_OF_MAC_TABLE || bss_idx >= MAX_MBSSID_NUM)
        return;
    const WDEV &wdev = pAd->ApCfg.MBSSID[bss_idx].wdev;
    const u8 head[2] = {category, action};
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, FrameKind::Action, 0, pAd->MacTab.Content[wcid].Addr, wdev.if_addr, wdev.bssid);
    if (build_and_send_mgmt_frame(pAd, 0, {{&header, sizeof header}, {head, sizeof head}, {&body, sizeof body}}) ==
        STATUS_NO_RESOURCE)
        LOG(LOG_MGMT, LOG_ERROR, no_memory);
}

} // namespace

void ActionStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *machine, STATE_MACHINE_FUNC *table)
{
    init_state_machine(machine, table, 1, ACT_MSG_NUM, kActions);
}

MAC_TABLE_ENTRY *find_action_sender(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *elem)
{
    if (elem->Wcid >= HcGetMaxStaNum(pAd))
        return nullptr;
    MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[elem->Wcid];
    return is_active_peer(entry) && os_equal_mem(entry->Addr, elem->Msg + ADDR2_AT, ADDR_LEN) ? entry : nullptr;
}

// --- send functions -------------------------------------------------------------------------------------------------
void SendNotifyBWActionFrame(VSMP_ADAPTER *pAd, u8 wcid, u8 bss_idx)
{
    if (bss_idx >= MAX_MBSSID_NUM)
        return;
    const u8 width = wlan_operate_get_ht_bw(&pAd->ApCfg.MBSSID[bss_idx].wdev);
    send_bss_action_frame(pAd, wcid, bss_idx, CATEGORY_HT, HT_NOTIFY_WIDTH, width,
                          "ACT - SendNotifyBWAction() allocate memory failed ");
    LOG(LOG_MGMT, LOG_TRACE, "ACT - SendNotifyBWAction(NotifyBW= %d)!", width);
}

void SendSMPSAction(VSMP_ADAPTER *pAd, u8 wcid, u8 mode)
{
    const MAC_TABLE_ENTRY *entry = wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[wcid] : nullptr;
    if (!entry || !is_active_peer(entry)) {
        LOG(LOG_MGMT, LOG_ERROR, "BA - Invalid WCID(%d)", wcid);
        return;
    }
    if (!entry->wdev) {
        LOG(LOG_MGMT, LOG_ERROR, "BA - wdev is null");
        return;
    }
    const u8 control = mode == MMPS_STATIC ? 0x01 : mode == MMPS_DYNAMIC ? 0x03 : 0x00;
    if (send_action_frame(pAd, entry, CATEGORY_HT, HT_SM_POWER_SAVE, control) == STATUS_NO_RESOURCE)
        LOG(LOG_MGMT, LOG_ERROR, "BA - MlmeADDBAAction() allocate memory failed ");
    LOG(LOG_MGMT, LOG_TRACE, "HT - %s( %d )  ", __func__, mode);
}

void SendBSS2040CoexistMgmtAction(VSMP_ADAPTER *pAd, u8 wcid, u8 bss_idx, u8 info_request)
{
    struct Body {
        u8 coexistence_id, coexistence_len, information;
        u8 report_id, report_len, regulatory_class;
    };
    LOG(LOG_MGMT, LOG_TRACE, "SendBSS2040CoexistMgmtAction(): Wcid=%d, apidx=%d, InfoReq=%d!", wcid, bss_idx,
        info_request);
    if (bss_idx >= MAX_MBSSID_NUM)
        return;
    const WDEV &wdev = pAd->ApCfg.MBSSID[bss_idx].wdev;
    const Body body{.coexistence_id = 72,
                    .coexistence_len = 1,
                    .information = u8((pAd->BSSCoexist2040 & ~COEX_INFO_REQUEST) | (info_request & COEX_INFO_REQUEST)),
                    .report_id = 73,
                    .report_len = 1,
                    .regulatory_class = get_regulatory_class(pAd, wdev.channel, wdev.PhyMode, &wdev)};
    send_bss_action_frame(pAd, wcid, bss_idx, CATEGORY_PUBLIC, 0, body,
                          "ACT - SendBSS2040CoexistMgmtAction() allocate memory failed ");
}

void SendBeaconRequest(VSMP_ADAPTER *pAd, u8 wcid)
{
    struct Body {
        u8 token;
        le16 repetitions;
        u8 id, length, measurement_token, mode, type;
        u8 operating_class, channel;
        le16 randomisation, duration;
        u8 how;             // 1: active measurement, for which the station sends probe requests
        u8 bssid[ADDR_LEN]; // all ones: the request is for all BSSIDs
        u8 more[4];
    };
    WIRE_SIZE(Body, 25);
    static constexpr Body body{.token = 1,
                               .repetitions = 0,
                               .id = 38,
                               .length = 20,
                               .type = 5,
                               .operating_class = 32,
                               .channel = 255,
                               .randomisation = 0,
                               .duration = 10,
                               .how = 1,
                               .bssid = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
                               .more = {0xFE}};
    if (wcid >= HcGetMaxStaNum(pAd))
        return;
    const MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    if (!is_active_peer(entry) || entry->EntryType != ENTRY_TYPE_STA_CLIENT)
        return;
    if (send_action_frame(pAd, entry, CATEGORY_RADIO, 0, body) == STATUS_NO_RESOURCE)
        LOG(LOG_MGMT, LOG_ERROR, "Radio - SendBeaconRequest() allocate memory failed ");
}
