// The frames that pass over client links.
#pragma once

#include "ql_wifi/records/netdev.h"

struct FrameHeader;
struct MAC_TABLE_ENTRY;
struct RX_BLK;
struct VSMP_ADAPTER;
struct WDEV;
enum class FrameKind : u8;

s32 ApCliIfLookUp(VSMP_ADAPTER *, const u8 *own_addr); // the link with this address of its own, or -1
inline bool isValidApCliIf(u16 idx) { return idx < 2; }
void ApCliMgtMacHeaderInit(VSMP_ADAPTER *, FrameHeader *, FrameKind, u8 to_ds, const u8 *da, const u8 *bssid, u16 link);
u8 ApCliAllowToSendPacket(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid);
// FALSE: the frame is dropped. This driver has sent it, and the root access point repeats it.
int ApCliHandleRxBroadcastFrame(VSMP_ADAPTER *, RX_BLK *, MAC_TABLE_ENTRY *);
// Judges the source address of a group frame that came over a link. True: a link or repeater client of this driver has
// sent the frame, and the root access point repeats it. Also notes links that lead to one network, and ends repeater
// clients that use the address of a host at the root access point.
bool detect_own_echo(VSMP_ADAPTER *, const NetDevice *, const u8 *source);
// True: repeater clients use their hosts' own addresses (MACRepeaterOuiMode=1).
bool repeater_clients_use_host_addresses(const VSMP_ADAPTER *);
// The host with this address is at the root access point: its frame came over a link. If it was a station of ours, it
// has left without a farewell. Its entry is marked (IsBehindNeighbourAp), and its repeater client ends.
void handle_host_behind_root_ap(VSMP_ADAPTER *, const u8 *source);
