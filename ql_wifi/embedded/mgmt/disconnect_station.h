// Disconnects a station: sends a deauthentication or disassociation frame with the reason, and then deletes the
// station's entry.
#pragma once

#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/memory.h"

// Sends a frame of this kind (Deauth or Disassoc) to the station, and then calls "may_go" with the status of the frame.
// If "may_go" returns true, deletes the station's entry. The frame has to be sent first: with protected management
// frames, it is encrypted with the station's key, which is deleted together with the entry.
template <class MayGo>
void disconnect_and_delete_station(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, FrameKind kind, u16 reason,
                                   MayGo may_go)
{
    const u8 wcid = entry->wcid;
    u8 addr[ADDR_LEN]; // while "may_go" waits, the entry may pass to another station, which must not be deleted
    os_move_mem(addr, entry->Addr, ADDR_LEN);
    if (may_go(queue_deauth_or_disassoc_frame(pAd, {kind, addr, find_own_addresses_for_peer(pAd, entry), reason, 0})))
        MacTableDeleteEntry(pAd, wcid, addr);
}

inline void disconnect_and_delete_station(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, FrameKind kind, u16 reason)
{
    disconnect_and_delete_station(pAd, entry, kind, reason, [](Status) { return true; });
}
