// How a station is sent away: it is told why, then its entry is deleted.
#pragma once

#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/memory.h"

// Sends the station a frame of that kind, Deauth or Disassoc, while its entry is there: a station that protects its
// management frames believes only one that is encrypted with its key. "may_go" runs after that, with the status of the
// frame, and tells whether the entry is deleted.
template <class MayGo>
void disconnect_and_delete_station(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, FrameKind kind, u16 reason,
                                   MayGo may_go)
{
    const u8 wcid = entry->wcid;
    u8 addr[ADDR_LEN]; // while "may_go" waits, the entry may become another station's: that one stays
    os_move_mem(addr, entry->Addr, ADDR_LEN);
    if (may_go(send_deauth_or_disassoc_frame(pAd, {kind, addr, find_own_addresses_for_peer(pAd, entry), reason, 0})))
        MacTableDeleteEntry(pAd, wcid, addr);
}

inline void disconnect_and_delete_station(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, FrameKind kind, u16 reason)
{
    disconnect_and_delete_station(pAd, entry, kind, reason, [](int) { return true; });
}
