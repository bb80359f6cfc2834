// The way down for packets of the network stack. Each is taken, whatever becomes of it.
#pragma once

#include "ql_wifi/records/adapter.h"

// After radar data stops at once, whatever road it takes, until the new channel is checked.
inline bool leaves_channel(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const u8 mode = pAd->Dot11_H.RDMode;
    return is_5g_channel(wdev->channel) &&
           (mode == RD_SWITCHING_MODE || (mode == RD_SILENCE_MODE && pAd->CommonCfg.IEEE80211H));
}

int check_if_fragment(WDEV *, const NDIS_PACKET *);              // TRUE: too long for one frame
bool needs_software_path(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *); // marked with its receiver
void dequeue_all(VSMP_ADAPTER *);                                // what the software queues hold

// One door down, for whoever sends: the fast path, or the software queues. It takes the packet, which is marked with
// its receiver and interface. True: somebody has to dequeue_all. What comes from a station is not classified once more.
enum class PacketFrom : u8 { Host, Station };
bool send_marked(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, PacketFrom);

int VSMPSendPackets(WDEV *, NDIS_PACKET *);
int wdev_tx_pkts(VSMP_ADAPTER *, NDIS_PACKET **, u32 count, WDEV *);
