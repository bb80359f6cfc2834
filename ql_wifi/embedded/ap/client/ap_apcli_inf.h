// The access point's links as a client.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_TABLE_ENTRY;
struct RX_BLK;
struct VSMP_ADAPTER;
struct WDEV;

s32 ApCliIfLookUp(VSMP_ADAPTER *, const u8 *own_addr); // the link with this address of its own, or -1
void ApCliIfDown(VSMP_ADAPTER *);                      // takes down the links that are not enabled, and waits for them
u8 ApCliAllowToSendPacket(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid);
int ApCliHandleRxBroadcastFrame(VSMP_ADAPTER *, RX_BLK *, MAC_TABLE_ENTRY *); // FALSE: an echo of our own

// The links' network devices.
void VS54xx_ApCli_Init(VSMP_ADAPTER *);
void VS54xx_ApCli_Remove(VSMP_ADAPTER *);

// By turns, every other second.
void ApCliIfUp(VSMP_ADAPTER *); // starts the joins that are due
void ApCliIfMonitor(VSMP_ADAPTER *);

void apcli_dync_txop_alg(VSMP_ADAPTER *, WDEV *, u32 tx_mbit, u32 rx_mbit); // bursts for a busy link, once a second

// --- what a scan and beacons bring -------------------------------------------------------------------------------
struct BCN_IE_LIST;
int ApCliAutoConnectExec(VSMP_ADAPTER *, WDEV *);                     // TRUE: the next network is tried
void ApCliPeerCsaAction(VSMP_ADAPTER *, WDEV *, const BCN_IE_LIST *); // the root access point moves
void ApCliCheckPeerExistence(VSMP_ADAPTER *, const char *ssid, u8 ssid_len, u8 channel); // a wanted network is there
