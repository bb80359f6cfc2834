#include "ql_wifi/embedded/tx_rx/rx_indicate.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/udp_checksum.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

void announce_802_3_packet(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, u8)
{
    ASSERT_TEXT(pkt, "pPacket");
    if (!pkt)
        return;

    if (MATPktRxNeedConvert(pAd, pkt->dev) && MATEngineRxHandle(pAd, pkt))
        return VSMPFreeNdisPacket(pAd, pkt);
    VsmpOsPktProtocolAssign(pkt);
    VsmpOsPktRcvHandle(pkt);
}

namespace {

constexpr u8 TPID[2] = {0x81, 0x00};
constexpr u32 LONGEST_BODY = 1520, LONGEST_CLONE = 1529;

struct VlanTag {
    u16 vid, priority; // vid 0: no VLAN tag
    u32 len() const { return vid ? VLAN_TAG_LEN : 0; }
};

VlanTag vlan_tag_of(const WDEV *wdev)
{
    const MBSS_ENTRY *bss = bss_of(wdev);
    return bss ? VlanTag{bss->VLAN_VID, bss->VLAN_Priority} : VlanTag{};
}

WDEV *drop_without_interface(VSMP_ADAPTER *pAd, u8 wdev_idx, NDIS_PACKET *pkt, const char *text, const char *caller)
{
    ASSERT_TEXT(wdev_idx < WDEV_NUM_MAX, "wdev_idx < WDEV_NUM_MAX");
    if (wdev_idx >= WDEV_NUM_MAX)
        LOG(LOG_RX, LOG_ERROR, text, caller, wdev_idx);
    VSMPFreeNdisPacket(pAd, pkt);
    return nullptr;
}

// Returns the interface with this index. If there is none, or if it has no network device, the packet is freed, and
// null is returned.
inline WDEV *find_interface_or_drop(VSMP_ADAPTER *pAd, u8 wdev_idx, NDIS_PACKET *pkt, const char *text,
                                    const char *caller)
{
    WDEV *wdev = wdev_at(pAd, wdev_idx);
    return wdev && wdev->if_dev ? wdev : drop_without_interface(pAd, wdev_idx, pkt, text, caller);
}

// Passes the frame to other stations, to the network stack, or both.
inline void forward_or_announce(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, u8 op_mode)
{
    if (wdev->rx_pkt_foward && wdev->rx_pkt_foward(pAd, wdev, pkt))
        return announce_802_3_packet(pAd, pkt, op_mode);
    LOG(LOG_RX, LOG_TRACE, "%s(): No need to send to OS!\n", "Announce_or_Forward_802_3_Packet");
    VSMPFreeNdisPacket(pAd, pkt);
}

EthernetFrame to_ethernet(const RX_BLK *pRxBlk, std::span<u8> body)
{
    if (pRxBlk->Flags & fRX_AP)
        return ::to_ethernet(pRxBlk->Addr1, pRxBlk->Addr3, body);
    if (!(pRxBlk->Flags & fRX_STA))
        LOG(LOG_RX, LOG_TRACE, "%s():Un-assigned Peer's Role!\n", "Indicate_Legacy_Packet");
    return ::to_ethernet(pRxBlk->Addr3, pRxBlk->Addr2, body);
}

bool is_source_allowed_for_wcid(VSMP_ADAPTER *pAd, u8 wcid, const u8 *source)
{
    return wcid >= MAX_LEN_OF_MAC_TABLE || is_source_address_allowed(pAd->MacTab.Content[wcid], source);
}

// restore_dhcp_host_and_clear_checksum() changes a DHCP reply that the root access point has broadcast: it replaces the
// address of a repeater client by the address of its host. True: the UDP checksum may be wrong now, and was set to 0.
constexpr u32 UDP_CHECKSUM_OFFSET = 40;
bool restore_dhcp_host_and_clear_checksum(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    constexpr u32 udp_at = 34, client_addr_at = 70;
    constexpr u8 ip_without_options = 0x45, udp = 17, server_to_client[4] = {0, 67, 0, 68};
    u8 *frame = pkt->data;
    if (!uses_repeater_client_addresses(pAd->ApCfg) || pkt->len < client_addr_at + ADDR_LEN ||
        (frame[12] << 8 | frame[13]) != ETHER_IPV4 || frame[14] != ip_without_options || frame[23] != udp ||
        !os_equal_mem(frame + udp_at, server_to_client, 4))
        return false;
    restore_host_mac_in_dhcp_reply(pAd, {frame + udp_at, pkt->len - udp_at});
    frame[UDP_CHECKSUM_OFFSET] = frame[UDP_CHECKSUM_OFFSET + 1] = 0;
    return true;
}
inline bool restore_host_mac_in_broadcast_dhcp(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    return pRxBlk->pRxInfo->Bcast && restore_dhcp_host_and_clear_checksum(pAd, pkt);
}

// Delivers one subframe of an A-MSDU. In most cases, the data is not copied: the new Ethernet header overwrites the old
// headers in front of the subframe's body.
void announce_amsdu_subframe(VSMP_ADAPTER *pAd, const WDEV *wdev, NDIS_PACKET *pkt, const EthernetFrame &part,
                             u8 op_mode)
{
    const VlanTag tag = vlan_tag_of(wdev);
    const u32 header_len = ETH_HEADER_LEN + tag.len(), len = header_len + u32(part.body.size());
    if (len > LONGEST_CLONE)
        return;
    const u16 type = u16(part.header[12] << 8 | part.header[13]);
    NDIS_PACKET *whole;
    // True: the subframe has no LLC header, so its Ethernet header is directly in front of its body. With a VLAN tag,
    // the new header is 4 bytes longer, and would overwrite the end of the previous subframe. So the subframe is
    // copied.
    if (tag.vid && type == part.body.size()) {
        whole = duplicate_pkt_vlan(wdev->if_dev, tag.vid, tag.priority, part.header, ETH_HEADER_LEN, part.body.data(),
                                   u32(part.body.size()), TPID);
        if (whole)
            packet_control_block(whole) = packet_control_block(pkt);
    } else {
        u8 *start = part.body.data() - header_len;
        VLAN_8023_Header_Copy(tag.vid, tag.priority, part.header, ETH_HEADER_LEN, start, TPID);
        whole = ClonePacket(pAd, pkt, start, len);
    }
    if (whole)
        Announce_or_Forward_802_3_Packet(pAd, whole, u8(wdev->wdev_idx), op_mode);
}

} // namespace

void Announce_or_Forward_802_3_Packet(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, u8 wdev_idx, u8 op_mode)
{
    WDEV *wdev = find_interface_or_drop(pAd, wdev_idx, pkt, "%s():invalid wdev_idx(%d)!\n", __func__);
    if (wdev)
        forward_or_announce(pAd, wdev, pkt, op_mode);
}

void Indicate_802_3_Packet(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    NDIS_PACKET *pkt = pRxBlk->pRxPacket;
    WDEV *wdev = find_interface_or_drop(pAd, wdev_idx, pkt, "%s():invalid wdev_idx(%d)!\n", __func__);
    if (!wdev)
        return;
    VsmpOsPktInit(pkt, wdev->if_dev, pRxBlk->pData, pRxBlk->DataSize);
    if (restore_host_mac_in_broadcast_dhcp(pAd, pRxBlk, pkt)) {
        const u16 checksum = VSMP_UDP_Checksum(pkt);
        os_move_mem(pkt->data + UDP_CHECKSUM_OFFSET, &checksum, sizeof checksum);
    }
    forward_or_announce(pAd, wdev, pkt, pAd->OpMode);
}

void Indicate_Legacy_Packet(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    NDIS_PACKET *pkt = pRxBlk->pRxPacket;
    const WDEV *wdev = find_interface_or_drop(pAd, wdev_idx, pkt, "%s():invalid wdev_idx(%d)!\n", __func__);
    if (!wdev)
        return;
    const EthernetFrame frame = to_ethernet(pRxBlk, {pRxBlk->pData, pRxBlk->DataSize});
    if (frame.body.size() > LONGEST_BODY) {
        LOG(LOG_RX, LOG_ERROR, "%s():data_len(%d) > max_pkt_len(%d)!\n", __func__, u32(frame.body.size()),
            LONGEST_BODY);
        VSMPFreeNdisPacket(pAd, pkt);
        return;
    }
    const VlanTag tag = vlan_tag_of(wdev);
    wlan_802_11_to_802_3_packet(wdev->if_dev, pAd->OpMode, tag.vid, tag.priority, pkt, frame.body.data(),
                                u32(frame.body.size()), frame.header, TPID);
    restore_host_mac_in_broadcast_dhcp(pAd, pRxBlk, pkt);
    Announce_or_Forward_802_3_Packet(pAd, pkt, wdev_idx, pAd->OpMode);
}

// Skips 2 bytes of padding, which the chip puts in front of a subframe that it has separated from its A-MSDU, but not
// translated to 802.3.
std::span<u8> amsdu_body(const RX_BLK *pRxBlk)
{
    constexpr u32 pad = 2;
    const std::span<u8> data{pRxBlk->pData, pRxBlk->DataSize};
    const RMAC_RXD *rxd = pRxBlk->rmac_info;
    const bool padded =
        rxd && pRxBlk->PayloadFormat && field_get(rxd->word, rxd::HdrOffset) && !field_get(rxd->word, rxd::HdrTrans);
    return padded && data.size() >= pad ? data.subspan(pad) : data;
}

u32 Indicate_AMSDU_Packet(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    NDIS_PACKET *pkt = pRxBlk->pRxPacket;
    const std::span<u8> parts = amsdu_body(pRxBlk);
    VsmpOsPktInit(pkt, get_netdev_from_bssid(pAd, wdev_idx), parts.data(), u32(parts.size()));
    packet_control_block(pkt).wdev_idx = wdev_idx;
    packet_control_block(pkt).wcid = pRxBlk->wcid;
    return deaggregate_AMSDU_announce(pAd, pkt, parts.data(), u32(parts.size()), pAd->OpMode);
}

u32 deaggregate_AMSDU_announce(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, u8 *data, u32 len, u8 op_mode)
{
    constexpr u32 longest_part = 1518, shortest_step = 32, longest_step = 1528;
    const PacketControlBlock marks = packet_control_block(pkt);
    const WDEV *wdev = find_interface_or_drop(pAd, marks.wdev_idx, pkt, "%s():invalud wdev_idx(%d)\n", __func__);
    if (!wdev)
        return 0;

    u32 count = 0;
    for (std::span<u8> left{data, len}; left.size() > ETH_HEADER_LEN;) {
        count++;
        const u32 body_len = u32(left[12] << 8 | left[13]);
        if (left.size() < ETH_HEADER_LEN + body_len || body_len > longest_part)
            break;
        const u8 *dest = left.data(), *source = dest + ADDR_LEN;
        if (is_source_allowed_for_wcid(pAd, marks.wcid, source))
            announce_amsdu_subframe(pAd, wdev, pkt, ::to_ethernet(dest, source, left.subspan(ETH_HEADER_LEN, body_len)),
                                    op_mode);

        const u32 step = (body_len + ETH_HEADER_LEN + 3) & ~3u;
        if (step < shortest_step || step > longest_step || step >= left.size())
            break;
        left = left.subspan(step);
    }
    VSMPFreeNdisPacket(pAd, pkt);
    return count;
}

void Indicate_AVesnor_Packet(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *, RX_BLK *pRxBlk, u8 wdev_idx)
{
    constexpr u32 longest_second = 1536;
    NDIS_PACKET *pkt = pRxBlk->pRxPacket;
    const WDEV *wdev = find_interface_or_drop(pAd, wdev_idx, pkt, "%s():Invalid wdev_idx(%d)\n", __func__);
    if (!wdev)
        return;
    std::span<u8> body{pRxBlk->pData, pRxBlk->DataSize};
    const u32 second_len = body.size() < 2 ? 0 : u32(body[0] | body[1] << 8);
    if (second_len < ETH_HEADER_LEN || second_len > longest_second || second_len + 2 > body.size()) {
        VSMPFreeNdisPacket(pAd, pkt);
        return;
    }
    body = body.subspan(2);
    pAd->RxAggregateCount++;

    const std::span<u8> behind = body.last(second_len);
    const VlanTag tag = vlan_tag_of(wdev);
    NDIS_PACKET *second = duplicate_pkt_vlan(wdev->if_dev, tag.vid, tag.priority, behind.data(), ETH_HEADER_LEN,
                                             behind.data() + ETH_HEADER_LEN, second_len - ETH_HEADER_LEN, TPID);
    if (!second) {
        VSMPFreeNdisPacket(pAd, pkt);
        return;
    }
    packet_control_block(second) = packet_control_block(pkt);
    const bool second_passes = is_source_allowed_for_wcid(pAd, pRxBlk->wcid, behind.data() + ADDR_LEN);

    const EthernetFrame first = to_ethernet(pRxBlk, body.first(body.size() - second_len));
    wlan_802_11_to_802_3_packet(wdev->if_dev, pAd->OpMode, 0, 0, pkt, first.body.data(), u32(first.body.size()),
                                first.header, TPID);
    Announce_or_Forward_802_3_Packet(pAd, pkt, wdev_idx, pAd->OpMode);
    if (second_passes)
        Announce_or_Forward_802_3_Packet(pAd, second, wdev_idx, pAd->OpMode);
    else
        VSMPFreeNdisPacket(pAd, second);
}
