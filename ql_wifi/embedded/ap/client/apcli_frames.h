// Frames on client links. Decides whether a packet may be sent over a link, and detects received frames that this
// driver has sent itself.
#pragma once

#include "ql_wifi/records/netdev.h"

struct FrameHeader;
struct MAC_TABLE_ENTRY;
struct RX_BLK;
struct VSMP_ADAPTER;
struct WDEV;
enum class FrameKind : u8;

s32 ApCliIfLookUp(VSMP_ADAPTER *, const u8 *own_addr); // returns the index of the link with this MAC address, or -1
inline bool isValidApCliIf(u16 idx) { return idx < 2; }
void ApCliMgtMacHeaderInit(VSMP_ADAPTER *, FrameHeader *, FrameKind, u8 to_ds, const u8 *da, const u8 *bssid, u16 link);
bool ApCliAllowToSendPacket(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid);
// Returns false if a link or repeater client of this driver has sent the frame, and the root access point has repeated
// it. The caller then drops the frame.
bool ApCliHandleRxBroadcastFrame(VSMP_ADAPTER *, RX_BLK *, MAC_TABLE_ENTRY *);
// Checks the source address of a frame that a link received. True: a link or repeater client of this driver has sent
// the frame, and the root access point has repeated it. This function also marks links that lead to the same network,
// and disconnects repeater clients that use the address of a host behind the root access point.
bool detect_own_echo_and_update_links(VSMP_ADAPTER *, const NetDevice *, const u8 *source);
// True: repeater clients use their hosts' own addresses (MACRepeaterOuiMode=1).
bool repeater_clients_use_host_addresses(const VSMP_ADAPTER *);
