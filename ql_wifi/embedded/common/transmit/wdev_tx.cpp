#include "ql_wifi/embedded/common/transmit/wdev_tx.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/transmit/ip_gather.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"

static constexpr u8 WCID_UNKNOWN = MAX_LEN_OF_TR_TABLE; // not a valid WCID: tx_pkt_checker() has to replace it

static inline bool needs_fragmentation(const WDEV *wdev, const NDIS_PACKET *pkt)
{
    return pkt->len - 6 >= wlan_operate_get_frag_thld(wdev) - 28;
}
bool check_if_fragment(WDEV *wdev, const NDIS_PACKET *pkt) { return needs_fragmentation(wdev, pkt); }

// True: the frame has to use the software queues. There are three reasons: the frame has to be fragmented, other frames
// for the same station are already queued there, or the frame is a fragment of an IP datagram and other such fragments
// are held there.
static inline bool must_use_software_queue(VSMP_ADAPTER *pAd, const WDEV *wdev, NDIS_PACKET *pkt,
                                           const TR_ENTRY &receiver)
{
    return needs_fragmentation(wdev, pkt) || receiver.QueuedPktNum || (pAd->IpAssembleNum && is_ip_fragment(pkt));
}
bool needs_software_queue(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt)
{
    return must_use_software_queue(pAd, wdev, pkt, pAd->MacTab.tr_entry[packet_control_block(pkt).wcid]);
}

// True: the frame may be sent without classify_and_check_port(), because the chip finds its priority and queue. This
// holds for most frames. Three kinds of frames still have to be checked: frames to a closed port, which only EAPOL may
// pass, frames with a VLAN tag or a length field, and frames that are too short for an IPv4 header.
static inline bool may_skip_classification(const NDIS_PACKET *pkt, const TR_ENTRY &receiver)
{
    constexpr u32 headers = ETH_HEADER_LEN + 20;
    const u16 type = u16(pkt->data[12] << 8 | pkt->data[13]);
    return may_pass_port(receiver, false) && type > ETHER_LENGTH_MAX && type != ETHER_VLAN &&
           pkt->len - pkt->data_len > headers;
}

[[gnu::noinline]] static bool classify_and_check_port(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt,
                                                      TR_ENTRY &receiver)
{
    u8 user_priority, que_idx;
    return VSMPCheckEtherType(pAd, pkt, &receiver, wdev, &user_priority, &que_idx) &&
           may_pass_port(receiver, packet_control_block(pkt).kind & PKT_KIND_EAPOL);
}

// Sends a packet by the fast path, or passes it to the software queues and returns true. Inline, because this code runs
// for each frame.
[[gnu::always_inline]] static inline bool send_or_queue_packet(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt,
                                                               PacketSource from)
{
    TR_ENTRY &receiver = pAd->MacTab.tr_entry[packet_control_block(pkt).wcid];
    if (wdev->tx_pkt_ct_handle && !must_use_software_queue(pAd, wdev, pkt, receiver)) {
        if (from == PacketSource::Station || may_skip_classification(pkt, receiver) ||
            classify_and_check_port(pAd, wdev, pkt, receiver))
            wdev->tx_pkt_ct_handle(pAd, pkt, QID_BE, 0);
        else
            VSMPFreeNdisPacket(pAd, pkt);
        return false;
    }
    if (wdev->tx_pkt_handle) {
        wdev->tx_pkt_handle(pAd, pkt);
    } else {
        LOG(LOG_OS, LOG_ERROR, "%s():tx_pkt_handle not assigned!", "wdev_tx_pkts");
        VSMPFreeNdisPacket(pAd, pkt);
    }
    return true;
}

bool send_packet_to_known_wcid(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, PacketSource from)
{
    return send_or_queue_packet(pAd, wdev, pkt, from);
}

static inline bool can_card_send(const VSMP_ADAPTER *pAd)
{
    constexpr u32 asked = fVSMP_ADAPTER_MLME_INITIALIZED | fVSMP_ADAPTER_HALT_IN_PROGRESS;
    return flags_of(&pAd->Flags, asked) == fVSMP_ADAPTER_MLME_INITIALIZED && !IsStopingPdma(&pAd->SerCurStat);
}

static inline bool find_receiver_if_tx_allowed(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, u8 *wcid)
{
    return can_card_send(pAd) && wdev->ForbidTx == 0 && !is_tx_paused_by_csa_or_cac(pAd, wdev) &&
           wdev->tx_pkt_checker && wdev->tx_pkt_checker(pAd, wdev, pkt, wcid) && *wcid < MAX_LEN_OF_TR_TABLE;
}

// Says why find_receiver_if_tx_allowed() has refused a packet.
[[gnu::cold]] static const char *reason_for_drop(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (!can_card_send(pAd))
        return "the card is starting, stopping or recovering";
    if (wdev->ForbidTx)
        return "the interface may not send";
    if (is_tx_paused_by_csa_or_cac(pAd, wdev))
        return "a channel switch or CAC is in progress";
    return "there is no associated receiver";
}

// Sends or frees a packet from the network stack. True: the caller has to run dequeue_all_tx_queues().
[[gnu::always_inline]] static inline bool send_or_free_packet(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt)
{
    u8 wcid = WCID_UNKNOWN;
    if (!find_receiver_if_tx_allowed(pAd, wdev, pkt, &wcid)) {
        LOG(LOG_ANY, LOG_INFO, "%s(): frame to %pM is dropped: %s\n", __func__, pkt->data, reason_for_drop(pAd, wdev));
        VSMPFreeNdisPacket(pAd, pkt);
        return true;
    }
    packet_control_block(pkt).wdev_idx = u8(wdev->wdev_idx);
    packet_control_block(pkt).wcid = wcid;
    return send_or_queue_packet(pAd, wdev, pkt, PacketSource::Host);
}

void wdev_tx_pkts(VSMP_ADAPTER *pAd, NDIS_PACKET **packets, u32 count, WDEV *wdev)
{
    bool queued = false;
    for (NDIS_PACKET *pkt : std::span(packets, count))
        queued |= send_or_free_packet(pAd, wdev, pkt);
    if (queued)
        dequeue_all_tx_queues(pAd);
}

void VSMPSendPackets(WDEV *wdev, NDIS_PACKET *pkt)
{
    VSMP_ADAPTER *pAd = wdev->sys_handle;
    ASSERT(wdev->sys_handle);
    if (!pAd) {
        VSMPFreeNdisPacket(pAd, pkt);
        return;
    }

    pAd->TxFromStack++;
    const bool too_short = pkt->len < ETH_HEADER_LEN;
    if (too_short)
        hex_dump("bad packet", pkt->data, pkt->len);
    if (too_short || ate_running(pAd))
        VSMPFreeNdisPacket(pAd, pkt);
    else if (send_or_free_packet(pAd, wdev, pkt))
        dequeue_all_tx_queues(pAd);
}
