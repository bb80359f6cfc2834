#include "ql_wifi/embedded/common/transmit/tx_header.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u8 FC_DATA = 0x08, FC_QOS_DATA = 0x88;
constexpr u32 HEADER_LEN = 24, QOS_CONTROL_LEN = 2;

bool is_group_frame(const TX_BLK *pTxBlk) { return pTxBlk->TR_Entry->EntryType == ENTRY_CAT_MCAST; }

void set_tx_blk_flag_if(TX_BLK *pTxBlk, u32 flag, bool on)
{
    if (on)
        pTxBlk->blk_flags |= flag;
}

// --- rate and flags for the receiver --------------------------------------------------------------------------------

void fill_group_tx_info(TX_BLK *pTxBlk, const PacketControlBlock &marks)
{
    const BSS_INFO_ARGUMENT &bss = pTxBlk->wdev->bss_info_argument;
    pTxBlk->pMacEntry = nullptr;
    pTxBlk->pTxRate = is_broadcast(pTxBlk->pSrcBufHeader) ? &bss.BcTransmit : &bss.McTransmit;
    pTxBlk->blk_flags &= ~(TXBLK_F_NEED_ACK | TXBLK_F_QOS | TXBLK_F_CAN_FRAG);
    pTxBlk->blk_flags |= TXBLK_F_FIXED_RATE;
    set_tx_blk_flag_if(pTxBlk, TXBLK_F_MORE_DATA, marks.more_data);
}

// Returns the rate of ARP, DHCP and EAPOL frames, which also have to reach distant stations. On 2.4 GHz, this is 1
// Mbit/s if management frames use CCK. Otherwise it is 24 Mbit/s, which all OFDM stations support.
const TX_RATE_WORD *rate_for_arp_dhcp_eapol(const WDEV *wdev)
{
    static constexpr TX_RATE_WORD cck_1m{.MODE = MODE_CCK}, ofdm_24m{.MCS = 4, .MODE = MODE_OFDM};
    return wdev->MgmtTxRate.MODE == MODE_CCK && !is_5g_channel(wdev->channel) ? &cck_1m : &ofdm_24m;
}

void fill_station_tx_info(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk, const PacketControlBlock &marks)
{
    constexpr u8 must_arrive = PKT_KIND_ARP_DHCP | PKT_KIND_EAPOL;
    const MAC_TABLE_ENTRY *entry = pTxBlk->pMacEntry;
    if (marks.kind & must_arrive) {
        pTxBlk->pTxRate = rate_for_arp_dhcp_eapol(pTxBlk->wdev);
        pTxBlk->blk_flags |= TXBLK_F_FIXED_RATE;
        constexpr u32 same_chip = STA_CAP_VENDOR_CHIP | STA_CAP_RDG;
        if (entry->MaxHTPhyMode.MODE >= MODE_HTMIX && (entry->CapFlags & same_chip) == same_chip &&
            pAd->CommonCfg.bAggregationCapable)
            pTxBlk->blk_flags &= ~TXBLK_F_QOS;
    }
    set_tx_blk_flag_if(pTxBlk, TXBLK_F_PIGGYBACK,
                       pTxBlk->pTxRate->MODE < MODE_HTMIX && entry->CapFlags & STA_CAP_PIGGYBACK);
    set_tx_blk_flag_if(pTxBlk, TXBLK_F_MORE_DATA, marks.more_data);
    set_tx_blk_flag_if(pTxBlk, TXBLK_F_EOSP, marks.eosp);
}

// --- the 802.11 header ----------------------------------------------------------------------------------------------

void write_addresses_and_ds_bits(const TX_BLK *pTxBlk, FrameHeader *header)
{
    const u8 *dest = pTxBlk->pSrcBufHeader, *source = dest + ADDR_LEN;
    const bool to_root = pTxBlk->blk_flags & TXBLK_F_APCLI_PEER;
    header->fc1 = to_root ? FC1_TO_DS : FC1_FROM_DS;
    os_move_mem(header->addr1, is_group_frame(pTxBlk) ? dest : pTxBlk->pMacEntry->Addr, ADDR_LEN);
    // In a frame to the root access point, the source is already the address of the client link or repeater client,
    // which translate_source_and_mark_active() has written.
    os_move_mem(header->addr2, to_root ? source : pTxBlk->wdev->bssid, ADDR_LEN);
    os_move_mem(header->addr3, to_root ? dest : source, ADDR_LEN);
}

u16 next_sequence_number(u16 *counter)
{
    const u16 number = *counter;
    *counter = (number + 1) & 0xFFF;
    return number;
}

void write_qos_control(const TX_BLK *pTxBlk, u8 *control)
{
    constexpr u8 eosp = 0x10;
    const u8 ack_policy = wlan_config_get_ack_policy(pTxBlk->wdev, pTxBlk->QueIdx);
    const bool ends_period = pTxBlk->blk_flags & TXBLK_F_EOSP && pTxBlk->pMacEntry->CapFlags & STA_CAP_APSD;
    control[0] = u8(pTxBlk->UserPriority | ack_policy << 5 | (ends_period ? eosp : 0));
    control[1] = 0;
}

void append_llc_snap(TX_BLK *pTxBlk, u8 *room, u16 type)
{
    const bool tunnel = type == ETHER_IPX || type == ETHER_AARP;
    pTxBlk->pLlcSnap = tunnel ? SNAP_BRIDGE_TUNNEL : SNAP_802_1H;
    os_move_mem(room, pTxBlk->pLlcSnap, sizeof SNAP_802_1H);
    room[6] = u8(type >> 8);
    room[7] = u8(type);
    pTxBlk->MpduHeaderLen += u8(LLC_SNAP_LEN);
}

} // namespace

bool VSMP_FillTxBlkInfo(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    NDIS_PACKET *pkt = packet_list_remove_head(&pTxBlk->TxPacketList);
    const PacketControlBlock marks = packet_control_block(pkt);
    pTxBlk->cur_pkt = pkt;
    pTxBlk->pSrcBufHeader = pkt->data;
    pTxBlk->SrcBufLen = pkt->len;
    pTxBlk->WCID = marks.wcid;
    pTxBlk->wdev_idx = marks.wdev_idx;
    pTxBlk->UserPriority = marks.user_priority;
    pTxBlk->pMbss = nullptr;
    set_tx_blk_flag_if(pTxBlk, TXBLK_F_NO_ENCRYPT, marks.clear_frame);
    if (is_group_frame(pTxBlk)) {
        fill_group_tx_info(pTxBlk, marks);
        return true;
    }

    MAC_TABLE_ENTRY *entry = pTxBlk->pMacEntry;
    pTxBlk->pTxRate = &entry->HTPhyMode;
    pTxBlk->pMbss = entry->pMbss;
    constexpr u8 normal_ack = 0;
    set_tx_blk_flag_if(pTxBlk, TXBLK_F_NEED_ACK,
                       wlan_config_get_ack_policy(pTxBlk->wdev, pTxBlk->QueIdx) == normal_ack);
    if (is_root_ap(entry)) {
        pTxBlk->cur_pkt = translate_source_and_mark_active(pAd, entry, pkt);
        if (!pTxBlk->cur_pkt)
            return false;
        pTxBlk->pSrcBufHeader = pTxBlk->cur_pkt->data;
        pTxBlk->SrcBufLen = pTxBlk->cur_pkt->len;
        pTxBlk->pApCliEntry = entry->pApCli;
        pTxBlk->blk_flags |= TXBLK_F_APCLI_PEER;
    } else if (entry->EntryType != ENTRY_TYPE_STA_CLIENT) {
        VSMPFreeNdisPacket(pAd, pkt);
        return false;
    }
    set_tx_blk_flag_if(pTxBlk, TXBLK_F_QOS,
                       flags_any(&pAd->OpStatusFlags, OP_STATUS_WMM) && entry->CapFlags & STA_CAP_WMM);
    if (pTxBlk->TxFrameType == TX_UNICAST_FRAME)
        fill_station_tx_info(pAd, pTxBlk, marks);
    else
        pTxBlk->blk_flags |= TXBLK_F_CAN_FRAG;
    entry->LastTxRate = rate_bits(*pTxBlk->pTxRate);
    return true;
}

void select_tx_key(TX_BLK *pTxBlk)
{
    pTxBlk->pKey = nullptr;
    pTxBlk->blk_cipher = CIPHER_NONE;
    if (pTxBlk->blk_flags & TXBLK_F_NO_ENCRYPT)
        return;
    const bool group = is_group_frame(pTxBlk);
    const SEC_CONFIG &sec = group ? pTxBlk->wdev->SecConfig : pTxBlk->pMacEntry->SecConfig;
    const u32 cipher = group ? sec.GroupCipher : sec.PairwiseCipher;
    if (!cipher || cipher & CIPHER_NONE)
        return;
    pTxBlk->blk_cipher = cipher;
    if (cipher & CIPHER_WEP) {
        pTxBlk->KeyIdx = sec.DefaultKeyId % std::size(sec.WepKey);
        pTxBlk->pKey = sec.WepKey[pTxBlk->KeyIdx].Key;
    } else {
        pTxBlk->KeyIdx = group ? sec.GroupKeyId : u8(0);
        pTxBlk->pKey = group ? sec.GTK : sec.InstalledTK;
    }
}

void build_tx_header(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    const bool qos = pTxBlk->blk_flags & TXBLK_F_QOS;
    u8 *start = pTxBlk->first_buf + pAd->chipCap.tx_hw_hdr_len;
    auto *header = reinterpret_cast<FrameHeader *>(start);
    pTxBlk->txd = pTxBlk->first_buf;
    pTxBlk->wifi_hdr = start;
    header->fc0 = qos ? FC_QOS_DATA : FC_DATA;
    header->duration = 0;
    write_addresses_and_ds_bits(pTxBlk, header);
    if (pTxBlk->blk_flags & TXBLK_F_MORE_DATA)
        header->fc1 |= FC1_MORE_DATA;
    if (!(pTxBlk->blk_cipher & CIPHER_NONE))
        header->fc1 |= FC1_PROTECTED;
    TR_ENTRY *peer = pTxBlk->TR_Entry;
    header->sequence =
        u16(next_sequence_number(qos ? &peer->TxSeq[pTxBlk->UserPriority & 7] : &peer->NonQosDataSeq) << 4);
    pTxBlk->frame_type = header->type();
    pTxBlk->frame_subtype = header->subtype();

    pTxBlk->wifi_hdr_len = HEADER_LEN + (qos ? QOS_CONTROL_LEN : 0);
    pTxBlk->HdrPadLen = -pTxBlk->wifi_hdr_len & 3;
    pTxBlk->MpduHeaderLen = pTxBlk->wifi_hdr_len;
    if (qos)
        write_qos_control(pTxBlk, start + HEADER_LEN);
    u8 *behind = start + pTxBlk->wifi_hdr_len;
    os_zero_mem(behind, pTxBlk->HdrPadLen);

    const u8 *frame = pTxBlk->pSrcBufHeader;
    // A frame with PKT_KIND_VLAN is sent without its VLAN tag.
    const bool tagged = packet_control_block(pTxBlk->cur_pkt).kind & PKT_KIND_VLAN;
    const u32 frame_header_len = ETH_HEADER_LEN + (tagged ? VLAN_TAG_LEN : 0);
    const u16 type = u16(frame[frame_header_len - 2] << 8 | frame[frame_header_len - 1]);
    pTxBlk->pSrcBufData = pTxBlk->pSrcBufHeader + frame_header_len;
    pTxBlk->SrcBufLen = pTxBlk->cur_pkt->len - frame_header_len;
    if (type > ETHER_LENGTH_MAX)
        append_llc_snap(pTxBlk, behind + pTxBlk->HdrPadLen, type);
}

// --- counters -------------------------------------------------------------------------------------------------------

void count_tx_frame_or_drop(VSMP_ADAPTER *pAd, const TX_BLK *pTxBlk, const u8 *dest)
{
    if (!pTxBlk->has_token)
        return count_tx_drop(pTxBlk);
    pAd->TransmittedByteCount += pTxBlk->TotalFrameBytes;
    pAd->MulticastTransmittedFrameCount += dest[0] & 1;
    MBSS_ENTRY *bss = bss_of(pTxBlk->wdev);
    if (!bss)
        return;
    bss->counters.TxCount++;
    bss->counters.TransmittedByteCount += pTxBlk->TotalFrameBytes;
    if (dest[0] & 1)
        (is_broadcast(dest) ? bss->cast.BroadcastTx : bss->cast.MulticastTx)++;
}

void count_tx_drop(const TX_BLK *pTxBlk)
{
    if (MBSS_ENTRY *bss = bss_of(pTxBlk->wdev))
        bss->cast.TxDropped++;
}
