#include "ql_wifi/embedded/tx_rx/rx_data.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/multicast/igmp_snoop.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "ql_wifi/embedded/tx_rx/rx_defrag.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/embedded/tx_rx/rx_eapol.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/embedded/tx_rx/rx_indicate.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u8 QOS = 0x80, NO_DATA = 0x40;            // frame control, first byte
constexpr u8 MORE_FRAGMENTS = 0x04, RETRY = 0x08;   // frame control, second byte
constexpr u8 AMSDU_PRESENT = 0x80, TID_MASK = 0x0F; // QoS control, first byte
constexpr u32 HT_CONTROL_LEN = 4, TKIP_MIC_LEN = 8;

// --- the sender's entry in the station table ------------------------------------------------------------------------

// Returns the repeater client to which the frame was sent, or null.
const REPT_CLI_ENTRY *find_repeater_client_of_receiver(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    const RMAC_RXD *rxd = pRxBlk->rmac_info;
    return find_repeater_client_by_omac_index(pAd, rxd ? field_get(rxd->word, rxd::BSSID) : u32(RXD_BSS_NONE),
                                              pRxBlk->Addr1);
}

// Returns the root access point's entry for the interface that received the frame. A client link and its repeater
// clients have separate entries for the root access point.
MAC_TABLE_ENTRY *root_ap_entry_of_receiver(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    const REPT_CLI_ENTRY *client = find_repeater_client_of_receiver(pAd, pRxBlk);
    return client && client->RootWcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[client->RootWcid] : entry;
}

MAC_TABLE_ENTRY *root_ap_entry_of_link(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    const APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[entry->func_tb_idx < pAd->ApCfg.ApCliNum ? entry->func_tb_idx : 0];
    return link.RootWcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[link.RootWcid] : entry;
}

// Returns the root access point's entry for a frame that the chip has translated to 802.3. The client link and each
// repeater client have an entry of their own, and the chip may have reported the wrong one.
MAC_TABLE_ENTRY *root_ap_entry_of_translated_frame(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    const bool root = entry->EntryType == ENTRY_TYPE_APCLI_ROOT;
    const REPT_CLI_ENTRY *client = find_repeater_client_of_receiver(pAd, pRxBlk);
    if (root || (client && client->bValid)) {
        MAC_TABLE_ENTRY *found = client && client->bValid ? root_ap_entry_of_receiver(pAd, entry, pRxBlk)
                                                          : root_ap_entry_of_link(pAd, entry);
        if (found->wcid != pRxBlk->wcid) {
            pAd->repeater_wcid_error_cnt++;
            LOG(LOG_RX, LOG_TRACE, "orig_wcid=%d,pRxBlk->wcid=%d\n\r", pRxBlk->wcid, found->wcid);
        }
        return found;
    }
    const u8 *to = pRxBlk->Addr1, *from = pRxBlk->Addr2;
    if (to[0] & 1) {
        pAd->repeater_bm_wcid_error_cnt++;
        return root_ap_entry_of_link(pAd, entry);
    }
    const RX_INFO &info = *pRxBlk->pRxInfo;
    LOG(LOG_RX, LOG_ERROR,
        "%s()[%d]:Cannot found WCID of data packet!. A1:%pM,A2:%pM,wcid=%d,orig_wcid=%d,M/B/U=%d/%d/%d\n\r",
        "dev_rx_802_3_data_frm", __LINE__, to, from, entry->wcid, pRxBlk->wcid, info.Mcast, info.Bcast, info.U2M);
    return entry;
}

bool has_pairwise_key(const MAC_TABLE_ENTRY &entry)
{
    return entry.SecConfig.HasInstalledTK || entry.SecConfig.PairwiseCipher & CIPHER_WEP;
}

MAC_TABLE_ENTRY *resolve_sender_by_address(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const u8 *from = pRxBlk->Addr2;
    MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    const bool chip_knew = entry != nullptr;
    // A free entry has the address 0, and would match the BSSID of a link that is down, which is also 0.
    if (!entry || entry->EntryType == ENTRY_TYPE_FREE || !same_address(entry->Addr, from)) {
        entry = MacTableLookup(pAd, from);
        // The chip did not check the frame with this station's key: any device could have sent it with the station's
        // address.
        if (entry && (has_pairwise_key(*entry) || is_on_other_bss(entry, pRxBlk->Addr1)))
            entry = nullptr;
    }
    if (!entry) {
        set_sender(pAd, pRxBlk, WCID_NONE);
        return nullptr;
    }
    if (is_root_ap(entry) && pAd->ApCfg.RepeaterEnable) {
        if (pRxBlk->Flags & fRX_HDR_TRANS)
            entry = chip_knew ? root_ap_entry_of_translated_frame(pAd, entry, pRxBlk)
                    : entry->EntryType == ENTRY_TYPE_REPEATER_CLI ? root_ap_entry_of_link(pAd, entry)
                                                                  : entry;
        else if (!chip_knew)
            entry = root_ap_entry_of_receiver(pAd, entry, pRxBlk);
    }
    set_sender(pAd, pRxBlk, entry->wcid);
    return entry;
}

// Returns the station that sent a data frame, or null if the sender is not associated. The WCID from the chip counts
// only if its entry has the transmitter's address, because the chip's station table may be older than the driver's.
// Otherwise, the address is looked up.
// A translated subframe of an A-MSDU contains no transmitter address, so the WCID alone decides. The source address in
// the subframe may be any address.
inline MAC_TABLE_ENTRY *resolve_data_sender(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    const bool is_subframe = pRxBlk->PayloadFormat && pRxBlk->Flags & fRX_HDR_TRANS;
    const bool certain =
        entry && entry->EntryType == ENTRY_TYPE_STA_CLIENT && (is_subframe || same_address(entry->Addr, pRxBlk->Addr2));
    return certain ? entry : resolve_sender_by_address(pAd, pRxBlk);
}

// --- checks before the frame is accepted ----------------------------------------------------------------------------
// Most frames take the fast path instead. `rx_fast_path.cpp` contains the same checks in a shorter form, so a new check
// must be added there, too. The test `RxFastPath.FastAndSlowPathGiveTheSameResult` compares both paths.

// Asks the interface whether it accepts the frame. An accepted frame may also update the station's power-save state and
// idle time. Returns the length of the 802.11 header without QoS control and HT control, or 0 if the frame must be
// dropped.
inline u32 admit_frame_and_update_power_save(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk)
{
    const WDEV *wdev = entry->wdev;
    if (!wdev || !wdev->rx_pkt_allowed) {
        LOG(LOG_RX, LOG_ERROR, "invalid hdr_len, wdev=%p! %p", wdev,
            wdev ? reinterpret_cast<const void *>(wdev->rx_pkt_allowed) : nullptr);
        return 0;
    }
    const int header_len = wdev->rx_pkt_allowed(pAd, pRxBlk);
    if (!header_len) {
        LOG(LOG_RX, LOG_TRACE, "%s()[%d]: drop this packet!\n", "dev_rx_data_frm", __LINE__);
        return 0;
    }
    // An unencrypted data frame with the address of a station that has a key may come from any device. It must not
    // change the station's power-save state or idle time. Null frames change both, because they are never encrypted,
    // and an idle phone sends nothing else.
    if (!pRxBlk->CipherMis || pRxBlk->pHeader[0] & NO_DATA) {
        if (wdev->rx_ps_handle)
            wdev->rx_ps_handle(pAd, pRxBlk);
        entry->IdleSeconds = 0;
    }
    return u32(header_len);
}

void mark_frame_if_in_ba_session(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk, u8 tid)
{
    pRxBlk->pRxInfo->BA = !pRxBlk->CipherMis && tid < std::size(entry->BARecWcidArray) && entry->BARecWcidArray[tid];
    if (!pRxBlk->pRxInfo->BA)
        return;
    pRxBlk->Flags |= fRX_AMPDU;
    pAd->MPDUInReceivedAMPDUCount++;
}

void mark_and_count_amsdu(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    pRxBlk->Flags |= fRX_AMSDU;
    pAd->RxAMSDUCount++;
}

bool skip_rx_bytes(RX_BLK *pRxBlk, u32 bytes)
{
    if (pRxBlk->DataSize < bytes)
        return false;
    pRxBlk->pData += bytes;
    pRxBlk->DataSize -= u16(bytes);
    return true;
}

bool is_fragment(const RX_BLK *pRxBlk) { return pRxBlk->FN || pRxBlk->pHeader[1] & MORE_FRAGMENTS; }

// True: the frame is marked as an A-MSDU, but its body begins with the LLC header of a single packet. The cipher does
// not protect this mark. An attacker could set it, and the packet's contents would be read as Ethernet frames. If the
// chip has split such a body, its later subframes are refused, too.
bool detect_forged_amsdu(MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    const u8 part = pRxBlk->PayloadFormat;
    const u16 number = u16(pRxBlk->SN + 1);
    if (part == SUBFRAME_MIDDLE || part == SUBFRAME_LAST)
        return entry->RefusedAmsdu == number;
    const bool is_packet = has_snap_header(amsdu_body(pRxBlk), SNAP_802_1H);
    entry->RefusedAmsdu = is_packet ? number : u16(0);
    return is_packet;
}

// Stores the rate of a unicast frame for the station. If the frame came without a receive vector, the previous rate is
// kept.
inline void store_station_rx_rate(MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    if (pRxBlk->pRxInfo->U2M && field_get(pRxBlk->rmac_info->word, rxd::GroupValid) & RXD_GROUP_3)
        os_move_mem(entry->LastRxRateWords, pRxBlk->rate_words, sizeof entry->LastRxRateWords);
}

// Skips the 802.11 header, and stores the frame's TID, block-ack session and A-MSDU mark. header_len: the length
// without QoS control and HT control. False: the frame is too short.
bool parse_and_skip_data_header(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk, u32 header_len)
{
    const u8 *header = pRxBlk->pHeader;
    const bool qos = header[0] & QOS;
    if (!skip_rx_bytes(pRxBlk, header_len))
        return false;
    if (qos) {
        const u8 *control = pRxBlk->pData;
        if (!skip_rx_bytes(pRxBlk, 2))
            return false;
        pRxBlk->TID = pRxBlk->UserPriority = control[0] & TID_MASK;
        mark_frame_if_in_ba_session(pAd, entry, pRxBlk, pRxBlk->TID);
        if (control[0] & AMSDU_PRESENT)
            mark_and_count_amsdu(pAd, pRxBlk);
    }
    if (!(header[1] & FC1_ORDER))
        return true;
    if (order_bit_marks_aggregate(entry, pRxBlk)) {
        pRxBlk->Flags |= fRX_VESNOR_AGG;
        return true;
    }
    return !qos || skip_rx_bytes(pRxBlk, HT_CONTROL_LEN); // only frames with QoS control have an HT control field
}

// Adds a fragment to its frame. True: the frame is complete, and the RX_BLK describes it. False: fragments are still
// missing, or the frame was dropped.
bool reassemble_fragments(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk)
{
    if (pRxBlk->Flags & fRX_AMSDU) { // an A-MSDU is never fragmented
        VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
        return false;
    }
    const bool is_protected = pRxBlk->pHeader[1] & FC1_PROTECTED;
    VSMPDeFragmentDataFrame(pAd, pRxBlk);
    if (!pRxBlk->pRxPacket)
        return false;
    if (!is_protected || !(entry->SecConfig.PairwiseCipher & CIPHER_TKIP))
        return true;

    // The chip does not check the TKIP MIC of fragmented frames, so the driver checks it here.
    const u32 header_len = pRxBlk->Flags & fRX_HDR_TRANS ? ETH_HEADER_LEN : 0;
    if (pRxBlk->DataSize < header_len + TKIP_MIC_LEN) {
        VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
        return false;
    }
    pRxBlk->DataSize -= u16(TKIP_MIC_LEN);
    return vsmp_chk_tkip_mic(pAd, entry, pRxBlk);
}

// Deauthenticates a station that sends encrypted data while its port is closed and no authentication is in progress.
// The station still uses its old key: it missed a deauthentication, or another device has associated with its address.
// With WEP, whose key all stations share, the station first has PORT_OPEN_GRACE_S (5 s) to open the port.
void deauth_station_using_old_key(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    constexpr u32 PORT_OPEN_GRACE_S = 5;
    const SEC_CONFIG &sec = entry->SecConfig;
    if (entry->EntryType != ENTRY_TYPE_STA_CLIENT || !(pRxBlk->pHeader[1] & FC1_PROTECTED) ||
        (sec.PairwiseCipher & CIPHER_WEP && entry->ConnectSeconds <= PORT_OPEN_GRACE_S) ||
        sec.Handshake.WpaState >= WPA_STATE_AUTHENTICATING)
        return;
    LOG(LOG_RX, LOG_WARN, "==> De-Auth this STA(%pM)\n", entry->Addr);
    MlmeDeAuthAction(pAd, entry, REASON_NO_LONGER_VALID, FALSE);
}

void log_cipher_mismatch(const RX_BLK *pRxBlk)
{
    const u8 *to = pRxBlk->Addr1, *from = pRxBlk->Addr2;
    LOG(LOG_RX, LOG_TRACE, "%s: CM, wcid=%d\n", "rx_data_frm_announce", pRxBlk->wcid);
    LOG(LOG_RX, LOG_TRACE, "%pM %pM\n", to, from);
}

// True: the station's port is open for data that is not EAPOL.
inline bool is_data_port_open(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return may_pass_port(pAd->MacTab.tr_entry[entry->wcid], false);
}

// Counts a station's group frame, and passes it to IGMP or MLD snooping if the BSS has snooping enabled. packet: begins
// with the Ethernet type.
void count_and_snoop_group_frame(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk,
                                 FrameView packet)
{
    const u8 *dest = pRxBlk->Addr3;
    if (!(dest[0] & 1) || entry->EntryType != ENTRY_TYPE_STA_CLIENT || !entry->pMbss)
        return;
    (is_broadcast(dest) ? entry->pMbss->cast.BroadcastRx : entry->pMbss->cast.MulticastRx)++;
    if (dest[0] == 0xFF || !entry->wdev->IgmpSnoopEnable)
        return;
    const u16 type = packet.get_be16(0);
    if (type == ETHER_IPV4)
        IGMPSnooping(pAd, dest, pRxBlk->Addr2, packet.left, entry->wdev, pRxBlk->wcid);
    else if (type == ETHER_IPV6)
        MLDSnooping(pAd, dest, pRxBlk->Addr2, packet.left, entry->wdev, pRxBlk->wcid);
}

// --- delivery -------------------------------------------------------------------------------------------------------

void drop_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk) { VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket); }

// Drops a data frame that a station sent while its port is closed. The station may also be deauthenticated.
void reject_data_on_closed_port(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk)
{
    deauth_station_using_old_key(pAd, entry, pRxBlk);
    drop_frame(pAd, pRxBlk);
}

void count_and_drop_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    count_rx_drop(pAd, pRxBlk, true);
    drop_frame(pAd, pRxBlk);
}

void drop_duplicate_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    pAd->FrameDuplicateCount++;
    LOG(LOG_RX, LOG_TRACE, "%s(): duplicate frame drop it!\n", "dev_rx_data_frm");
    count_and_drop_frame(pAd, pRxBlk);
}

void reject_unassociated_sender(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    if ((pRxBlk->pHeader[1] & (FC1_TO_DS | FC1_FROM_DS)) == FC1_TO_DS)
        APChkCls2Cls3Err(pAd, pRxBlk);
    count_and_drop_frame(pAd, pRxBlk);
}

inline void deliver_translated_frame(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk)
{
    const u8 wdev_idx = u8(entry->wdev->wdev_idx);
    if (pRxBlk->Addr3[0] & 1)
        count_and_snoop_group_frame(pAd, entry, pRxBlk,
                                    FrameView{{pRxBlk->pData, pRxBlk->DataSize}}.from(2 * ADDR_LEN));
    packet_control_block(pRxBlk->pRxPacket).wcid = pRxBlk->wcid;
    if (pRxBlk->Flags & fRX_AMPDU)
        BAReorder(pAd, pRxBlk, wdev_idx);
    else
        Indicate_802_3_Packet(pAd, pRxBlk, wdev_idx);
}

void deliver_data_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    if (pRxBlk->Flags & fRX_AMPDU)
        Indicate_AMPDU_Packet(pAd, pRxBlk, wdev_idx);
    else if (pRxBlk->Flags & fRX_AMSDU)
        Indicate_AMSDU_Packet(pAd, pRxBlk, wdev_idx);
    else if (pRxBlk->Flags & fRX_VESNOR_AGG)
        Indicate_AVesnor_Packet(pAd, pRxBlk->pEntry, pRxBlk, wdev_idx);
    else
        Indicate_Legacy_Packet(pAd, pRxBlk, wdev_idx);
}

void deliver_eapol(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk, u8 wdev_idx)
{
    pRxBlk->Flags |= fRX_EAP;
    u8 &state = entry->SecConfig.Handshake.WpaState;
    if (entry->EntryType == ENTRY_TYPE_STA_CLIENT && state == WPA_STATE_REAUTH && !pRxBlk->CipherMis)
        state = WPA_STATE_AUTHENTICATING;
    if (pRxBlk->Flags & fRX_AMPDU)
        Indicate_AMPDU_Packet(pAd, pRxBlk, wdev_idx);
    else
        rx_eapol_frm_handle(pAd, entry, pRxBlk, wdev_idx);
}

// Handles an unencrypted frame with the address of a station that has a key. Any device can send such a frame, so it
// changes no sequence number, fragment or reorder window of the station. Only a whole EAPOL frame is delivered: the
// handshake does its own checks.
void handle_unencrypted_frame(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk)
{
    const u8 wdev_idx = u8(entry->wdev->wdev_idx);
    if (!is_fragment(pRxBlk) && !(pRxBlk->Flags & fRX_AMSDU) &&
        VSMPCheckWPAframe(pAd, entry, pRxBlk->pData, pRxBlk->DataSize, wdev_idx, FALSE))
        return deliver_eapol(pAd, entry, pRxBlk, wdev_idx);
    log_cipher_mismatch(pRxBlk);
    drop_frame(pAd, pRxBlk);
}

// Stores a subframe's position in its A-MSDU. All subframes have the same sequence number. This number counts as
// received (cacheSn) only after the last subframe, or when another A-MSDU begins. Otherwise, the remaining subframes of
// a retransmission would be dropped as duplicates.
void track_amsdu_subframe(TR_ENTRY &peer, u32 slot, u8 place, s32 number)
{
    const bool unfinished = peer.previous_amsdu_state[slot] >= SUBFRAME_MIDDLE;
    if (unfinished && (number != peer.previous_sn[slot] || place == SUBFRAME_FIRST))
        peer.cacheSn[slot] = peer.previous_sn[slot];
    peer.previous_amsdu_state[slot] = place;
    peer.previous_sn[slot] = number;
}

// Stores the frame's sequence number. True: the frame is a retransmission, and was already received.
bool detect_duplicate_and_store_sn(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    TR_ENTRY &peer = pAd->MacTab.tr_entry[pRxBlk->wcid];
    const u32 slot = duplicate_detection_slot(pRxBlk);
    const s32 number = pRxBlk->SN;
    const u8 place = pRxBlk->Flags & fRX_AMSDU ? pRxBlk->PayloadFormat : u8(0);
    if (place)
        track_amsdu_subframe(peer, slot, place, number);
    s32 &seen = peer.cacheSn[slot];
    const bool repeated = pRxBlk->pHeader[1] & RETRY && seen == number;
    if (!place || place == SUBFRAME_LAST)
        seen = number;
    if (!repeated || (pRxBlk->FN && pRxBlk->FN != select_fragment_buffer(pAd, pRxBlk->wcid).LastFrag))
        return false;
    LOG(LOG_RX, LOG_INFO, "%s(): pFrameCtrl->Retry=%d, trEntry->cacheSn[%d]=%d, pkt->sn=%d\n", "rx_chk_duplicate_frame",
        1, slot, seen, number);
    return true;
}

} // namespace

bool rx_chk_duplicate_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, WDEV *)
{
    if (pRxBlk->Flags & fRX_AMPDU) // in a block-ack session, the reorder buffer detects duplicates
        return false;
    const bool null = (pRxBlk->pHeader[0] & 0x7C) == FC_NULL_DATA;
    return !null && pRxBlk->wcid < MAX_LEN_OF_TR_TABLE && detect_duplicate_and_store_sn(pAd, pRxBlk);
}

void dev_rx_802_3_data_frm(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    MAC_TABLE_ENTRY *entry = resolve_data_sender(pAd, pRxBlk);
    if (!entry) {
        LOG(LOG_RX, LOG_TRACE, "%s(): drop this paket!\n", __func__);
        return reject_unassociated_sender(pAd, pRxBlk);
    }
    if (!admit_frame_and_update_power_save(pAd, entry, pRxBlk))
        return count_and_drop_frame(pAd, pRxBlk);
    if (pRxBlk->CipherMis) {
        log_cipher_mismatch(pRxBlk);
        return drop_frame(pAd, pRxBlk);
    }
    if ((pRxBlk->PayloadFormat && detect_forged_amsdu(entry, pRxBlk)) ||
        !is_source_address_allowed(*entry, pRxBlk->Addr2))
        return count_and_drop_frame(pAd, pRxBlk);

    if (pRxBlk->pHeader[0] & QOS) // frames without QoS never belong to a block-ack session
        mark_frame_if_in_ba_session(pAd, entry, pRxBlk, pRxBlk->TID);
    if (pRxBlk->PayloadFormat)
        mark_and_count_amsdu(pAd, pRxBlk);
    if (rx_chk_duplicate_frame(pAd, pRxBlk, entry->wdev))
        return drop_duplicate_frame(pAd, pRxBlk);

    store_station_rx_rate(entry, pRxBlk);
    // Of a fragmented frame, the chip translates only the first fragment to 802.3. All others go to dev_rx_data_frm(),
    // which delivers the frame after its last fragment.
    if (is_fragment(pRxBlk) && !reassemble_fragments(pAd, entry, pRxBlk))
        return;
    count_station_rx(entry, pRxBlk->MPDUtotalByteCnt);
    if (!is_data_port_open(pAd, entry))
        return reject_data_on_closed_port(pAd, entry, pRxBlk);
    deliver_translated_frame(pAd, entry, pRxBlk);
}

void dev_rx_data_frm(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    MAC_TABLE_ENTRY *entry = resolve_data_sender(pAd, pRxBlk);
    if (!entry)
        return reject_unassociated_sender(pAd, pRxBlk);
    const u32 header_len = admit_frame_and_update_power_save(pAd, entry, pRxBlk);
    if (!header_len || !parse_and_skip_data_header(pAd, entry, pRxBlk, header_len))
        return count_and_drop_frame(pAd, pRxBlk);
    if (pRxBlk->pHeader[0] & NO_DATA) {
        LOG(LOG_RX, LOG_INFO, "%s(): Null/QosNull frame!\n", __func__);
        count_rx_drop(pAd, pRxBlk, false);
        return drop_frame(pAd, pRxBlk);
    }
    if (pRxBlk->CipherMis)
        return handle_unencrypted_frame(pAd, entry, pRxBlk);
    if (pRxBlk->Flags & fRX_AMSDU && detect_forged_amsdu(entry, pRxBlk))
        return count_and_drop_frame(pAd, pRxBlk);
    if (rx_chk_duplicate_frame(pAd, pRxBlk, entry->wdev))
        return drop_duplicate_frame(pAd, pRxBlk);

    store_station_rx_rate(entry, pRxBlk);
    if (is_fragment(pRxBlk) && !reassemble_fragments(pAd, entry, pRxBlk))
        return;
    count_station_rx(entry, pRxBlk->MPDUtotalByteCnt);
    packet_control_block(pRxBlk->pRxPacket).wcid = pRxBlk->wcid;
    if (pRxBlk->Flags & fRX_HDR_TRANS) // a reassembled frame whose first fragment the chip has translated to 802.3
        return is_data_port_open(pAd, entry) ? deliver_translated_frame(pAd, entry, pRxBlk)
                                             : reject_data_on_closed_port(pAd, entry, pRxBlk);

    const u8 wdev_idx = u8(entry->wdev->wdev_idx);
    if (wdev_idx >= WDEV_NUM_MAX) {
        ASSERT_TEXT(FALSE, "wdev_idx < WDEV_NUM_MAX");
        LOG(LOG_RX, LOG_ERROR, "%s():Invalid wdev_idx(%d)\n", __func__, wdev_idx);
        return drop_frame(pAd, pRxBlk);
    }
    if (VSMPCheckWPAframe(pAd, entry, pRxBlk->pData, pRxBlk->DataSize, wdev_idx, FALSE))
        return deliver_eapol(pAd, entry, pRxBlk, wdev_idx);
    if (!is_data_port_open(pAd, entry))
        return reject_data_on_closed_port(pAd, entry, pRxBlk);
    const FrameView body{{pRxBlk->pData, pRxBlk->DataSize}};
    count_and_snoop_group_frame(pAd, entry, pRxBlk,
                                has_snap_header(body.left, SNAP_802_1H) ? body.from(sizeof SNAP_802_1H) : body);
    deliver_data_frame(pAd, pRxBlk, wdev_idx);
}
