// Data path of the access point. Transmit: finds a packet's receiver, its priority and its queue, and passes the frame
// to the chip. Receive: checks the sender, and forwards frames from station to station.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct RX_BLK;
struct TR_ENTRY;
struct TX_BLK;
struct WDEV;

// Returns true if the packet may be sent, and sets "wcid" to its receiver.
bool ApAllowToSendPacket(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid);
// Queues the packet and returns true, or frees the packet and returns false.
bool APSendPacket(VSMP_ADAPTER *, NDIS_PACKET *);
void APHardTransmit(VSMP_ADAPTER *, TX_BLK *); // sends or frees the packets

// Stores the packet's protocol in its PacketControlBlock, and returns its priority and transmit queue in the last two
// arguments. False: the packet must be dropped.
bool VSMPCheckEtherType(VSMP_ADAPTER *, NDIS_PACKET *, TR_ENTRY *, WDEV *, u8 *user_priority, u8 *que_idx);
// Sets buffer, length, interface and flags of the TX_BLK from its packet cur_pkt. False: cur_pkt is null.
bool VSMP_OffloadFillTxBlkInfo(VSMP_ADAPTER *, TX_BLK *);

// --- receive path (ap_receive.cpp) ----------------------------------------------------------------------------------
int APRxPktAllow(VSMP_ADAPTER *, RX_BLK *); // returns the length of the 802.11 header; 0: drop the frame
void APRxPsHandle(VSMP_ADAPTER *, RX_BLK *);
// Forwards a station's frame to other stations. Returns true if the network stack has to get the frame, too.
bool APRxFowardHandle(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *);
// True: the entry belongs to a station of another BSS than "bssid".
bool is_on_other_bss(const MAC_TABLE_ENTRY *, const u8 *bssid);
// True: the frame's sender has no station entry on the BSS to which the frame was sent. A station gets its entry when
// it authenticates, before it is associated.
bool sender_has_no_entry_on_bss(VSMP_ADAPTER *, const RX_BLK *);
// Returns true if the sender is not associated, and sends it a deauthentication or disassociation frame. A 5 GHz BSS
// that radar has stopped sends no deauthentication.
bool APChkCls2Cls3Err(VSMP_ADAPTER *, RX_BLK *);
// Counts a frame that could not be decrypted. A wrong TKIP MIC can start countermeasures.
void APRxErrorHandle(VSMP_ADAPTER *, RX_BLK *);
// The firmware handles power save. These functions do nothing.
void VsmpPsIndicate(VSMP_ADAPTER *, const u8 *addr, u8 wcid, u8 dozes);
void VsmpHandleRxPsPoll(VSMP_ADAPTER *, const u8 *addr, u8 wcid, u8 wakes);
