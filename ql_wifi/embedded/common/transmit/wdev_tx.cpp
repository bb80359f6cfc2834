#include "ql_wifi/embedded/common/transmit/wdev_tx.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/transmit/cmm_data.h"
#include "ql_wifi/embedded/common/transmit/ip_gather.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate.h"

static constexpr u8 WCID_UNKNOWN = MAX_LEN_OF_TR_TABLE; // what the checker has to replace

int check_if_fragment(WDEV *wdev, const NDIS_PACKET *pkt)
{
    return pkt->len - 6 >= wlan_operate_get_frag_thld(wdev) - 28 ? TRUE : FALSE;
}

// A short frame must not overtake a long one that waits for the same station; and while fragments of datagrams are
// held, the others must find them.
bool needs_software_path(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt)
{
    return check_if_fragment(wdev, pkt) || pAd->MacTab.tr_entry[packet_marks(pkt).wcid].QueuedPktNum ||
           (pAd->IpAssembleNum && is_ip_fragment(pkt));
}

bool send_marked(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, PacketFrom from)
{
    if (wdev->tx_pkt_ct_handle && !needs_software_path(pAd, wdev, pkt)) {
        TR_ENTRY &receiver = pAd->MacTab.tr_entry[packet_marks(pkt).wcid];
        u8 user_priority = 0, que_idx = QID_BE;
        const bool may_leave =
            from == PacketFrom::Station || (VSMPCheckEtherType(pAd, pkt, &receiver, wdev, &user_priority, &que_idx) &&
                                            port_passes(receiver, packet_marks(pkt).kind & PKT_KIND_EAPOL));
        if (may_leave)
            wdev->tx_pkt_ct_handle(pAd, pkt, que_idx, user_priority);
        else
            VSMPFreeNdisPacket(pAd, pkt);
        return false;
    }
    if (wdev->tx_pkt_handle) {
        pAd->TxSoftwareQueued++;
        wdev->tx_pkt_handle(pAd, pkt);
    } else {
        LOG(LOG_OS, LOG_ERROR, "%s():tx_pkt_handle not assigned!", "wdev_tx_pkts");
        VSMPFreeNdisPacket(pAd, pkt);
    }
    return true;
}

void dequeue_all(VSMP_ADAPTER *pAd)
{
    constexpr u8 all_queues = 4;
    constexpr u32 max_packets = 1024;
    VSMPDeQueuePacket(pAd, FALSE, all_queues, WCID_NONE, max_packets);
}

int VSMPSendPackets(WDEV *wdev, NDIS_PACKET *pkt)
{
    VSMP_ADAPTER *pAd = wdev->sys_handle;
    ASSERT(wdev->sys_handle);
    if (!pAd) {
        VSMPFreeNdisPacket(pAd, pkt);
        return 0;
    }

    pAd->TxFromStack++;
    const bool too_short = pkt->len < ETH_HEADER_LEN;
    if (too_short)
        hex_dump("bad packet", pkt->data, pkt->len);
    if (!too_short && !ate_running(pAd))
        return wdev_tx_pkts(pAd, &pkt, 1, wdev);
    VSMPFreeNdisPacket(pAd, pkt);
    return 0;
}

static bool may_send(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, u8 *wcid)
{
    return flags_any(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED) &&
           !flags_any(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS) && !IsStopingPdma(&pAd->SerCurStat) &&
           wdev->ForbidTx == 0 && !leaves_channel(pAd, wdev) && wdev->tx_pkt_checker &&
           wdev->tx_pkt_checker(pAd, wdev, pkt, wcid) && *wcid < MAX_LEN_OF_TR_TABLE;
}

int wdev_tx_pkts(VSMP_ADAPTER *pAd, NDIS_PACKET **packets, u32 count, WDEV *wdev)
{
    bool queued = false;
    for (NDIS_PACKET *pkt : std::span(packets, count)) {
        u8 wcid = WCID_UNKNOWN;
        if (!may_send(pAd, wdev, pkt, &wcid)) {
            VSMPFreeNdisPacket(pAd, pkt);
            queued = true;
            continue;
        }
        packet_marks(pkt).wdev_idx = u8(wdev->wdev_idx);
        packet_marks(pkt).wcid = wcid;
        queued |= send_marked(pAd, wdev, pkt, PacketFrom::Host);
    }
    if (queued)
        dequeue_all(pAd);
    return 0;
}
