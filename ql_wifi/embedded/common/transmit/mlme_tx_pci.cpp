#include "ql_wifi/embedded/common/transmit/mlme_tx_pci.h"

#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/air_time.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u32 ACK_LEN = 14, FCS_LEN = 4;
constexpr u32 HEADER_LEN_CTRL = 16, HEADER_LEN_BAR = 18;

struct PsPoll {
    le16 frame_control, aid;
    u8 bssid[ADDR_LEN], ta[ADDR_LEN];
};
WIRE_SIZE(PsPoll, PS_POLL_LEN);

// Differences between frames that the chip sends from a queue for data frames, and frames that it sends from the
// management queue.
struct MgmtTxPath {
    bool is_on_data_ring; // true: the frame is refused while the ring is full, and its power-save bits stay unchanged
    u16 ndpa_duration;    // 0: the duration is computed
    u8 no_ack_fc0;        // FC_* of the frames that need no acknowledgement
};
constexpr MgmtTxPath kDataRing{.is_on_data_ring = true, .no_ack_fc0 = FC_PROBE_RSP};
constexpr MgmtTxPath kMgmtRing{.is_on_data_ring = false, .ndpa_duration = 100, .no_ack_fc0 = FC_PROBE_REQ};

u32 min_frame_len(const FrameHeader &header)
{
    if (header.type() != FRAME_TYPE_CTRL)
        return sizeof header;
    return header.fc0 == FC_BAR ? HEADER_LEN_BAR : HEADER_LEN_CTRL;
}

// Returns the station entry for sending over a client link: the entry of the link, or of the repeater client. All these
// entries have the root access point's address, so a look-up by address may have returned any of them.
MAC_TABLE_ENTRY *select_sending_link_entry(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, u8 client_idx)
{
    if (client_idx != CLI_IDX_NONE && pAd->pRepeaterCliPool) {
        const REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[client_idx];
        if (client.CliInUse && client.bValid && client.RootWcid < MAX_LEN_OF_MAC_TABLE)
            return &pAd->MacTab.Content[client.RootWcid];
    }
    if (pEntry->EntryType != ENTRY_TYPE_REPEATER_CLI)
        return pEntry;
    const u8 link = pEntry->wdev && pEntry->wdev->func_idx < MAX_APCLI_NUM ? pEntry->wdev->func_idx : 0;
    const u8 wcid = pAd->ApCfg.ApCliTab[link].RootWcid;
    return wcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[wcid] : pEntry;
}

bool is_response_frame(const FrameHeader &header)
{
    return header.fc0 == FC_PROBE_RSP || header.fc0 == FC_ASSOC_RSP || header.fc0 == FC_REASSOC_RSP ||
           header.fc0 == FC_AUTH;
}

// Returns the interface that sends the frame. A response comes from the BSS that got the request, even if the station's
// entry belongs to another BSS.
WDEV *find_sender_interface(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const FrameHeader &header)
{
    WDEV *asked = !entry || is_response_frame(header) ? WdevSearchByAddress(pAd, header.addr2) : nullptr;
    return asked || !entry ? asked : entry->wdev;
}

// True: a BSS sends a response, deauthentication or disassociation to a station whose entry belongs to another BSS. The
// caller ignores such an entry: it may say that the station sleeps, but the station has just addressed this BSS.
bool is_response_or_deauth_of_another_bss(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const FrameHeader &header)
{
    const bool is_deauth_or_disassoc = header.fc0 == FC_DEAUTH || header.fc0 == FC_DISASSOC;
    if (!entry || entry->EntryType != ENTRY_TYPE_STA_CLIENT || !(is_deauth_or_disassoc || is_response_frame(header)))
        return false;
    const WDEV *sender = WdevSearchByAddress(pAd, header.addr2);
    return sender && sender != entry->wdev;
}

bool has_free_tx_slot(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const u8 ring = HcGetTxRingIdx(pAd, wdev);
    if (!count_free_tx_slots(pAd, ring))
        return false;
    if (!pAd->TxRing[ring].Cell[pAd->TxRing[ring].TxCpuIdx].pNdisPacket)
        return true;
    LOG(LOG_HIF, LOG_OFF, "MlmeHardTransmit Error");
    return false;
}

// True: the frame must not be sent, because the band has announced a channel switch or performs a CAC. Probe requests
// are always allowed. During a CAC, the management queue also accepts deauthentications to known stations or to a group
// address. All other frames would stay in the chip until the CAC ends, and leave no room for the other band.
bool channel_switch_forbids_frame(const VSMP_ADAPTER *pAd, const WDEV *wdev, const FrameHeader &header,
                                  const MAC_TABLE_ENTRY *entry, const MgmtTxPath &mgmt_path)
{
    const bool is_silent_band_deauth = !mgmt_path.is_on_data_ring && header.fc0 == FC_DEAUTH &&
                                       (entry || header.is_group_addressed()) && pAd->Dot11_H.RDMode == RD_SILENCE_MODE;
    const bool forbids = is_tx_paused_by_csa_or_cac(pAd, wdev) && header.fc0 != FC_PROBE_REQ && !is_silent_band_deauth;
    if (forbids)
        LOG(LOG_HIF, LOG_TRACE, "MlmeHardTransmit --> radar detect not in normal mode !!!");
    return forbids;
}

// True: the frame is a probe response to any device, or a deauthentication for an unassociated device, and more than 64
// frames already wait. This number includes the queued management frames, and the frames in the chip that are counted
// for no station (WCID 0). Any device can provoke such responses without end, and all other frames would be delayed
// behind them.
bool exceeds_unassociated_limit(VSMP_ADAPTER *pAd, const FrameHeader &header, const MAC_TABLE_ENTRY *entry)
{
    constexpr u32 unassociated_frames_max = 64;
    const bool to_unassociated =
        header.fc0 == FC_PROBE_RSP || (header.fc0 == FC_DEAUTH && !entry && !header.is_group_addressed());
    return to_unassociated && is_tx_token_list_ready(pAd->PktTokenCtrl) &&
           pAd->PktTokenCtrl->TxTokenQue.list->TxFramesByWcid[0] + pAd->FastPathTxMgmtQue.Number >
               unassociated_frames_max;
}

// Stores the WCID to send with: the receiver's WCID, or the WCID for the interface's group frames if the receiver has
// no entry. A client link without such a WCID uses 0. False: the frame can't be sent, because the interface has no
// WCID, or because the receiver of a BAR or action frame on a data queue has no entry.
bool select_tx_wcid(const WDEV *wdev, const MAC_TABLE_ENTRY *pEntry, const FrameHeader &header,
                    const MgmtTxPath &mgmt_path, u8 *wcid)
{
    if (pEntry) {
        *wcid = pEntry->wcid;
        return true;
    }
    if (mgmt_path.is_on_data_ring && (header.fc0 == FC_BAR || header.fc0 == FC_ACTION))
        return false;
    *wcid = wdev->bss_info_argument.BcMcWlanIdx;
    if (*wcid < MAX_LEN_OF_MAC_TABLE)
        return true;
    *wcid = 0;
    return wdev->wdev_type & (WDEV_TYPE_STA | WDEV_TYPE_GC | WDEV_TYPE_APCLI);
}

// Replaces a CCK rate in MgmtTxRate by the lowest OFDM rate if the interface is on 5 GHz, where CCK does not exist.
void replace_cck_mgmt_rate_on_5g(WDEV *wdev)
{
    TX_RATE_WORD &rate = wdev->MgmtTxRate;
    if (is_5g_channel(wdev->channel) && rate.MODE == MODE_CCK) {
        rate.MODE = MODE_OFDM;
        rate.MCS = 0;
    }
}

void set_duration(VSMP_ADAPTER *pAd, FrameHeader *header, u8 rate, u32 frame_len, const MgmtTxPath &mgmt_path)
{
    if (header->fc0 == FC_NDPA)
        header->duration =
            mgmt_path.ndpa_duration ? mgmt_path.ndpa_duration : VSMPCalcDuration(pAd, rate, frame_len - FCS_LEN);
    else if (header->type() != FRAME_TYPE_CTRL)
        header->duration = header->is_group_addressed() ? 0 : VSMPCalcDuration(pAd, rate, ACK_LEN);
}

bool needs_ack(const FrameHeader &header, const MAC_TABLE_ENTRY *entry, const MgmtTxPath &mgmt_path)
{
    if (header.type() == FRAME_TYPE_CTRL)
        return header.fc0 == FC_BAR;
    const bool to_unassociated = !entry && header.fc0 == FC_DEAUTH && !mgmt_path.is_on_data_ring;
    return !header.is_group_addressed() && !to_unassociated && header.fc0 != mgmt_path.no_ack_fc0;
}

void set_sequence_number(VSMP_ADAPTER *pAd, FrameHeader *header)
{
    header->sequence = u16((header->sequence & 0xF) | pAd->mgmt_seq << 4);
    pAd->mgmt_seq = (pAd->mgmt_seq + 1) & 0xFFF;
}

u8 mgmt_header_len(const FrameHeader *header, u32 frame_len, const MgmtTxPath &mgmt_path)
{
    if (header->type() == FRAME_TYPE_MGMT)
        return header->fc1 & FC1_ORDER ? 28 : 24;
    if (header->is_null_data_frame())
        return header->fc0 == FC_NULL_DATA ? 24 : 26;
    if (header->fc0 == FC_BAR || (header->fc0 == FC_NDPA && !mgmt_path.is_on_data_ring))
        return HEADER_LEN_CTRL;
    const bool data = header->type() == FRAME_TYPE_DATA;
    LOG(LOG_HIF, LOG_ERROR,
        "%s(): FIXME!!!Unexpected frame(Type=%d, SubType=%d) send to MgmtRing, need to assign the length!",
        mgmt_path.is_on_data_ring ? "MlmeHardTransmitTxRing" : "MlmeHardTransmitMgmtRing", header->type(),
        header->subtype());
    hex_dump(data ? "DataFrame" : "Control Frame", header, frame_len);
    return 0;
}

void log_ndpa(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, u8 wcid, const WDEV *wdev, NDIS_PACKET *pkt)
{
    const TX_RATE_WORD rate = wdev->MgmtTxRate;
    LOG(LOG_TX, LOG_OFF, "%s(): Send VhtNDPA to peer(wcid=%d, pMacEntry=%p) with Mode=%d, txRate=%d, BW=%d\n",
        "MlmeHardTransmitMgmtRing", wcid, entry, rate.MODE, rate.MCS, rate.BW);
    hex_dump("VHT_NDPA raw data", pkt->data, pkt->len);
    dump_tmac_info(pAd, txd_at(pkt->data));
}

Status transmit_mgmt_frame(VSMP_ADAPTER *pAd, u8 que_idx, NDIS_PACKET *pPacket, const MgmtTxPath &mgmt_path)
{
    const u32 descriptor_len = pAd->chipCap.tx_hw_hdr_len;
    auto *header = reinterpret_cast<FrameHeader *>(pPacket->data + descriptor_len);
    if (pPacket->len < descriptor_len + HEADER_LEN_CTRL || pPacket->len < descriptor_len + min_frame_len(*header))
        return STATUS_FAIL;
    const u32 frame_len = pPacket->len - descriptor_len;

    MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, header->addr1);
    const bool on_link = entry && is_root_ap(entry);
    if (on_link)
        entry = select_sending_link_entry(pAd, entry, packet_control_block(pPacket).apcli_idx);
    if (is_response_or_deauth_of_another_bss(pAd, entry, *header))
        entry = nullptr;
    WDEV *wdev = find_sender_interface(pAd, entry, *header);
    u8 wcid;
    if (!wdev || (mgmt_path.is_on_data_ring && !has_free_tx_slot(pAd, wdev)) ||
        channel_switch_forbids_frame(pAd, wdev, *header, entry, mgmt_path) ||
        exceeds_unassociated_limit(pAd, *header, entry) || !select_tx_wcid(wdev, entry, *header, mgmt_path, &wcid))
        return STATUS_FAIL;

    if (entry && (header->fc0 == FC_DEAUTH || header->fc0 == FC_DISASSOC))
        // Counts the frame for the station's WCID. The firmware's record of the station is then kept until the frame is
        // sent.
        packet_control_block(pPacket).wcid = wcid;

    replace_cck_mgmt_rate_on_5g(wdev);
    set_duration(pAd, header, legacy_rate_index(wdev->MgmtTxRate), frame_len, mgmt_path);
    if (header->type() != FRAME_TYPE_CTRL) {
        if (!mgmt_path.is_on_data_ring)
            header->fc1 = u8((header->fc1 & ~(FC1_POWER_MGMT | FC1_MORE_DATA)) |
                             (packet_control_block(pPacket).more_data ? FC1_MORE_DATA : 0));
        set_sequence_number(pAd, header);
    }

    MGMT_TX_INFO info;
    os_zero_mem(&info, sizeof info);
    info.wcid = wcid;
    info.ack_req = needs_ack(*header, entry, mgmt_path);
    info.bm = header->is_group_addressed();
    info.wmm_set = HcGetWmmIdx(pAd, wdev);
    info.q_idx = mgmt_path.is_on_data_ring ? que_idx : HcGetMgmtQueueIdx(pAd, wdev);
    info.omac_idx = wdev->OmacIdx;
    info.type = header->type();
    info.sub_type = header->subtype();
    info.length = frame_len;
    info.hdr_len = mgmt_header_len(header, frame_len, mgmt_path);
    info.tid = header->fc0 == FC_BAR ? header->bar_tid() : 0;
    info.preamble = 1;
    info.auto_rate = on_link && header->is_null_data_frame();
    // Protects the frame if PMF requires this. Frames to an unassociated device are sent unprotected, because the
    // device has no key.
    if (header->type() == FRAME_TYPE_MGMT && (entry || header->is_group_addressed()))
        PMF_PerformTxFrameAction(pAd, &header->fc0, pPacket->len, u8(descriptor_len), &info.prot);
    if (write_tmac_info(pAd, txd_at(pPacket->data), &info, wdev->MgmtTxRate) != STATUS_OK)
        return STATUS_FAIL;
    if (header->fc0 == FC_NDPA && !mgmt_path.is_on_data_ring)
        log_ndpa(pAd, entry, wcid, wdev, pPacket);

    packet_control_block(pPacket).wdev_idx = u8(wdev->wdev_idx);
    VsmpPCIMgmtKickOut(pAd, info.q_idx, pPacket, pPacket->data);
    return STATUS_OK;
}

} // namespace

Status MlmeHardTransmitTxRing(VSMP_ADAPTER *pAd, u8 que_idx, NDIS_PACKET *pPacket)
{
    const u32 at = pAd->chipCap.tx_hw_hdr_len;
    const bool beacon = pPacket->len > at && pPacket->data[at] == FC_BEACON;
    return transmit_mgmt_frame(pAd, beacon ? u8(HW_QUEUE_BCN_BAND0) : que_idx, pPacket, kDataRing);
}

Status MlmeHardTransmitMgmtRing(VSMP_ADAPTER *pAd, NDIS_PACKET *pPacket)
{
    return transmit_mgmt_frame(pAd, 0, pPacket, kMgmtRing);
}

void ComposePsPoll(VSMP_ADAPTER *, u8 *frame, u16 aid, const u8 *bssid, const u8 *ta)
{
    auto *poll = reinterpret_cast<PsPoll *>(frame);
    poll->frame_control = FC_PS_POLL;
    poll->aid = aid | 0xC000;
    os_move_mem(poll->bssid, bssid, ADDR_LEN);
    os_move_mem(poll->ta, ta, ADDR_LEN);
}
