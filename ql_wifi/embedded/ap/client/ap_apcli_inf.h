// The access point's links as a client: their devices, and what the rest of the driver asks of them.
#pragma once

#include "ql_wifi/records/netdev.h"

struct APCLI_ENTRY;
struct FrameHeader;
struct MAC_TABLE_ENTRY;
struct RX_BLK;
struct VSMP_ADAPTER;
struct WDEV;
enum class FrameKind : u8;

// --- devices: made at the card's first open, and there until it goes ---------------------------------------------
void VS54xx_ApCli_Init(VSMP_ADAPTER *);
void VS54xx_ApCli_Remove(VSMP_ADAPTER *);
void APCli_Init(VSMP_ADAPTER *, const NET_DEV_HOOK *);
void ApCli_Remove(VSMP_ADAPTER *);
int ApCli_Open(VSMP_ADAPTER *, NetDevice *);  // FALSE: no link of ours
int ApCli_Close(VSMP_ADAPTER *, NetDevice *); // the same. Waits, 5 s at most
void start_interface(VSMP_ADAPTER *, APCLI_ENTRY &);
void renew_modes_of_links(VSMP_ADAPTER *); // of those that are open, once their band has started with others
int ApCli_VirtualIF_Open(NetDevice *);     // what the kernel calls
int ApCli_VirtualIF_Close(NetDevice *);

// --- connecting --------------------------------------------------------------------------------------------------
void ApCliIfUp(VSMP_ADAPTER *); // starts the joins that are due
// Takes down the links that are not enabled, or held, and waits for them: never on the management task.
void ApCliIfDown(VSMP_ADAPTER *);

class LinkHold { // takes a link down, and keeps it there
  public:
    LinkHold(VSMP_ADAPTER *, APCLI_ENTRY &);
    ~LinkHold();
    LinkHold(const LinkHold &) = delete;

  private:
    APCLI_ENTRY &link;
};

// --- frames ------------------------------------------------------------------------------------------------------
s32 ApCliIfLookUp(VSMP_ADAPTER *, const u8 *own_addr); // the link with this address of its own, or -1
inline bool isValidApCliIf(u16 idx) { return idx < 2; }
void ApCliMgtMacHeaderInit(VSMP_ADAPTER *, FrameHeader *, FrameKind, u8 to_ds, const u8 *da, const u8 *bssid, u16 link);
u8 ApCliAllowToSendPacket(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid);
int ApCliHandleRxBroadcastFrame(VSMP_ADAPTER *, RX_BLK *, MAC_TABLE_ENTRY *); // FALSE: an echo of our own
bool is_echo(VSMP_ADAPTER *, const NetDevice *, const u8 *source); // of what one of ours has just sent to all
bool clients_are_called_like_hosts(const VSMP_ADAPTER *);          // next door, with MACRepeaterOuiMode=1
// Somebody's frame comes over a link. A station of ours with his address has gone there without a word.
void notice_who_is_next_door(VSMP_ADAPTER *, const u8 *source);
