// The access point's share of the data path.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct RX_BLK;
struct TR_ENTRY;
struct TX_BLK;
struct WDEV;

u8 ApAllowToSendPacket(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid); // TRUE: it may be sent. "wcid" is its receiver
int APSendPacket(VSMP_ADAPTER *, NDIS_PACKET *);                         // takes the packet
int APHardTransmit(VSMP_ADAPTER *, TX_BLK *);

// Reads a packet's protocol into its marks, and its priority and queue into the last two arguments. FALSE: drop it.
int VSMPCheckEtherType(VSMP_ADAPTER *, NDIS_PACKET *, TR_ENTRY *, WDEV *, u8 *user_priority, u8 *que_idx);
int VSMP_OffloadFillTxBlkInfo(VSMP_ADAPTER *, TX_BLK *); // 1: the block describes cur_pkt

// --- up (ap_receive.cpp) --------------------------------------------------------------------------------------------
int APRxPktAllow(VSMP_ADAPTER *, RX_BLK *);                  // the 802.11 header's length, or 0 to drop
int APRxPsHandle(VSMP_ADAPTER *, RX_BLK *);                  // TRUE
int APRxFowardHandle(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *); // TRUE: the frame goes up as well
// True: a station of another BSS than "bssid", to which it sends.
bool is_on_other_bss(const MAC_TABLE_ENTRY *, const u8 *bssid);
bool is_unassociated_sender(VSMP_ADAPTER *,
                            const RX_BLK *);    // true: the sender is no station of the BSS to which it sends
int APChkCls2Cls3Err(VSMP_ADAPTER *, RX_BLK *); // TRUE: its sender may not send data yet, and was told so
void APRxErrorHandle(VSMP_ADAPTER *, RX_BLK *); // a frame that was not deciphered
// Power save is the firmware's: these tell it nothing new.
u8 VsmpPsIndicate(VSMP_ADAPTER *, const u8 *addr, u8 wcid, u8 dozes); // what the station did before
void VsmpHandleRxPsPoll(VSMP_ADAPTER *, const u8 *addr, u8 wcid, u8 wakes);
