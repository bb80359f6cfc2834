// The way down for packets of the network stack. Each is taken, whatever becomes of it.
#pragma once

#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"
#include "ql_wifi/records/adapter.h"

// True while a 5 GHz band announces its move to another channel, as after radar, and while it checks the new one: no
// data is sent then, on any path.
inline bool is_tx_paused_by_channel_switch(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const u8 mode = pAd->Dot11_H.RDMode;
    return is_5g_channel(wdev->channel) &&
           (mode == RD_SWITCHING_MODE || (mode == RD_SILENCE_MODE && pAd->CommonCfg.IEEE80211H));
}

int check_if_fragment(WDEV *, const NDIS_PACKET *);               // TRUE: too long for one frame
bool needs_software_queue(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *); // the packet names its receiver

// Sends a packet by the fast path or the software queues, and takes it in every case. The packet is marked with its
// receiver and interface. True: the caller has to call dequeue_all_tx_queues. A packet from a station is not classified
// once more.
enum class PacketSource : u8 { Host, Station };
bool send_packet_to_known_wcid(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, PacketSource);

int VSMPSendPackets(WDEV *, NDIS_PACKET *);
int wdev_tx_pkts(VSMP_ADAPTER *, NDIS_PACKET **, u32 count, WDEV *);
