// The start of the transmit path for packets from the network stack. A packet no longer belongs to the caller, even if
// it was dropped.
#pragma once

#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"
#include "ql_wifi/records/adapter.h"

// True: the interface is on 5 GHz, and the 5 GHz band has announced a channel switch, for example after radar, or
// performs a CAC. No data is sent then, on any path.
inline bool is_tx_paused_by_csa_or_cac(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const u8 mode = pAd->Dot11_H.RDMode;
    return is_5g_channel(wdev->channel) &&
           (mode == RD_SWITCHING_MODE || (mode == RD_SILENCE_MODE && pAd->CommonCfg.IEEE80211H));
}

bool check_if_fragment(WDEV *, const NDIS_PACKET *); // True: the packet is longer than the fragmentation threshold
// True: the packet can't be sent by the fast path. The packet's control block must contain the WCID of its receiver.
bool needs_software_queue(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *);

// Sends a packet by the fast path or the software queues. The packet no longer belongs to the caller, even if it was
// dropped. The packet's control block must contain the interface and the WCID of the receiver. A packet from a station
// is not classified again. True: the caller has to call dequeue_all_tx_queues().
enum class PacketSource : u8 { Host, Station };
bool send_packet_to_known_wcid(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, PacketSource);

void VSMPSendPackets(WDEV *, NDIS_PACKET *);
void wdev_tx_pkts(VSMP_ADAPTER *, NDIS_PACKET **, u32 count, WDEV *);
