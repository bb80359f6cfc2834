#include "ql_wifi/embedded/ap/msg_routing.h"

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u32 EAPOL_TYPE_AT = 33, EAP_CODE_AT = 36; // byte offsets from the 802.11 header of an EAPOL frame
enum : u8 { TYPE_MGMT = 0, TYPE_DATA = 2 };

u8 type_of(const FrameView &frame) { return frame.byte(0) >> 2 & 3; }
FrameKind kind_of(const FrameView &frame) { return FrameKind(frame.byte(0) >> 4); }

struct FRAME_ROUTE {
    FrameKind kind;
    u32 machine, msg_type;
};
constexpr FRAME_ROUTE kForBss[] = {
    {FrameKind::AssocReq, AP_ASSOC_STATE_MACHINE, AP_ASSOC_MSG_PEER_ASSOC_REQ},
    {FrameKind::ReassocReq, AP_ASSOC_STATE_MACHINE, AP_ASSOC_MSG_PEER_REASSOC_REQ},
    {FrameKind::ProbeReq, AP_SYNC_STATE_MACHINE, AP_SYNC_MSG_PEER_PROBE_REQ},
    {FrameKind::ProbeRsp, AP_SYNC_STATE_MACHINE, AP_SYNC_MSG_PEER_PROBE_RSP},
    {FrameKind::Beacon, AP_SYNC_STATE_MACHINE, AP_SYNC_MSG_PEER_BEACON},
    {FrameKind::Disassoc, AP_ASSOC_STATE_MACHINE, AP_ASSOC_MSG_PEER_DISASSOC_REQ},
    {FrameKind::Deauth, AP_AUTH_STATE_MACHINE, AP_AUTH_MSG_PEER_DEAUTH_REQ},
};
constexpr FRAME_ROUTE kForLink[] = {
    {FrameKind::AssocRsp, APCLI_ASSOC_STATE_MACHINE, APCLI_ASSOC_MSG_PEER_ASSOC_RSP},
    {FrameKind::Disassoc, APCLI_ASSOC_STATE_MACHINE, APCLI_ASSOC_MSG_PEER_DISASSOC_REQ},
    {FrameKind::Deauth, APCLI_AUTH_STATE_MACHINE, APCLI_AUTH_MSG_PEER_DEAUTH},
};
constexpr FRAME_ROUTE kForNoBss[] = {
    {FrameKind::ProbeRsp, APCLI_SYNC_STATE_MACHINE, APCLI_SYNC_MSG_PEER_PROBE_RSP},
    {FrameKind::Beacon, AP_SYNC_STATE_MACHINE, AP_SYNC_MSG_PEER_BEACON},
};

bool route_by_frame_kind(std::span<const FRAME_ROUTE> rows, FrameKind kind, u32 *machine, u32 *msg_type)
{
    for (const FRAME_ROUTE &row : rows)
        if (row.kind == kind) {
            *machine = row.machine;
            *msg_type = row.msg_type;
            return true;
        }
    return false;
}

bool route_auth_frame(const FrameView &frame, u32 *machine, u32 *msg_type)
{
    constexpr u32 shortest = 30, sequence_at = 26;
    if (!frame.has(shortest))
        return false;
    const u16 sequence = frame.get_le16(sequence_at);
    if (sequence != 1 && sequence != 3) {
        const u8 *body = &frame.left[BODY_AT];
        const u8 last_two[] = {frame.byte(BODY_AT + 6), frame.byte(BODY_AT + 7)};
        LOG(LOG_MGMT, LOG_TRACE, "wrong AUTH seq=%d Octet=%02x %02x %02x %02x %02x %02x %02x %02x\n", sequence, body[0],
            body[1], body[2], body[3], body[4], body[5], last_two[0], last_two[1]);
        return false;
    }
    *machine = AP_AUTH_STATE_MACHINE;
    *msg_type = sequence == 1 ? AP_AUTH_MSG_PEER_AUTH_REQ : AP_AUTH_MSG_PEER_AUTH_CONFIRM;
    return true;
}

// Routes an action frame. Its category is also the number of the message. Numbers from ACT_MSG_MLME_ADDBA on are
// requests of the driver itself, and invalid in a received frame.
bool route_action_frame(const FrameView &frame, u32 *machine, u32 *msg_type)
{
    // The peer sets this bit when it returns an action frame of ours whose category it does not support.
    constexpr u8 returned = 0x80;
    if (!frame.has(BODY_AT + 1))
        return false;
    const u8 category = frame.byte(BODY_AT) & u8(~returned);
    *machine = ACTION_STATE_MACHINE;
    *msg_type = category < ACT_MSG_MLME_ADDBA ? category : u32(ACT_MSG_MLME_INVALID);
    return true;
}

// True: the sender may run WPS with its BSS, and the BSS has WPS configured.
bool is_for_bss_wps(VSMP_ADAPTER *pAd, const FrameView &frame)
{
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, &frame.left[ADDR2_AT]);
    if (!entry || entry->EntryType != ENTRY_TYPE_STA_CLIENT || !entry->pMbss)
        return false;
    const MBSS_ENTRY &bss = *entry->pMbss;
    const WSC_CTRL &wsc = bss.WscControl;
    const bool asks = entry->WscCapable || bss.wdev.SecConfig.AuthMode & (AKM_OPEN | AKM_SHARED | AKM_WEPAUTO);
    return asks && may_begin_wps_exchange(wsc, entry->Addr) && wsc.WscConfMode && is_wps_allowed(wsc);
}

// True: the sender is the root access point of a client link that is a WPS enrollee.
bool is_for_client_link_wps(VSMP_ADAPTER *pAd, const FrameView &frame)
{
    const MAC_TABLE_ENTRY *root = MacTableLookup(pAd, &frame.left[ADDR2_AT]);
    return root && root->EntryType == ENTRY_TYPE_APCLI_ROOT && root->pApCli &&
           root->pApCli->WscControl.WscConfMode == WSC_ENROLLEE;
}

using WPS_TEST = bool (*)(VSMP_ADAPTER *, const FrameView &);

bool route_eapol(VSMP_ADAPTER *pAd, const FrameView &frame, WPS_TEST is_for_setup, u32 *machine, u32 *msg_type)
{
    if (!frame.has(EAPOL_TYPE_AT + 1))
        return false;
    const u8 eapol_type = frame.byte(EAPOL_TYPE_AT), eap_code = frame.byte(EAP_CODE_AT);
    if (is_for_setup(pAd, frame) && WscMsgTypeSubst(eapol_type, eap_code, msg_type)) {
        *machine = WSC_STATE_MACHINE;
        return true;
    }
    *machine = WPA_STATE_MACHINE;
    return WpaMsgTypeSubst(eapol_type, msg_type);
}

} // namespace

bool APMsgTypeSubst(VSMP_ADAPTER *pAd, std::span<const u8> bytes, u32 *machine, u32 *msg_type)
{
    const FrameView frame{bytes};
    if (type_of(frame) == TYPE_DATA)
        return route_eapol(pAd, frame, is_for_bss_wps, machine, msg_type);
    if (type_of(frame) != TYPE_MGMT)
        return false;
    switch (kind_of(frame)) {
    case FrameKind::Auth:
        return route_auth_frame(frame, machine, msg_type);
    case FrameKind::Action:
    case FrameKind::ActionNoAck:
        return route_action_frame(frame, machine, msg_type);
    default:
        return route_by_frame_kind(kForBss, kind_of(frame), machine, msg_type);
    }
}

bool ApCliMsgTypeSubst(VSMP_ADAPTER *pAd, std::span<const u8> bytes, u32 *machine, u32 *msg_type)
{
    constexpr u32 sequence_at = 26, shortest = 30;
    const FrameView frame{bytes};
    if (type_of(frame) == TYPE_DATA)
        return route_eapol(pAd, frame, is_for_client_link_wps, machine, msg_type);
    if (type_of(frame) != TYPE_MGMT)
        return false;
    if (kind_of(frame) == FrameKind::Action)
        return route_action_frame(frame, machine, msg_type);
    if (kind_of(frame) != FrameKind::Auth)
        return route_by_frame_kind(kForLink, kind_of(frame), machine, msg_type);
    const u16 sequence = frame.get_le16(sequence_at);
    *machine = APCLI_AUTH_STATE_MACHINE;
    *msg_type = APCLI_AUTH_MSG_PEER_AUTH_RSP;
    return frame.has(shortest) && (sequence == 2 || sequence == 4);
}

bool preCheckMsgTypeSubset(VSMP_ADAPTER *, std::span<const u8> bytes, u32 *machine, u32 *msg_type)
{
    const FrameView frame{bytes};
    return type_of(frame) == TYPE_MGMT && route_by_frame_kind(kForNoBss, kind_of(frame), machine, msg_type);
}
