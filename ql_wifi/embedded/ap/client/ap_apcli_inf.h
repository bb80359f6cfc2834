// Client links: their devices, how they start and end, and the frames that pass over them.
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
int ApCli_Open(VSMP_ADAPTER *, NetDevice *); // FALSE: no link in use has this device
// Disconnects the link and its repeater clients, waits for that, and gives the radio back. FALSE: the device is no
// link.
int ApCli_Close(VSMP_ADAPTER *, NetDevice *);
void start_interface(VSMP_ADAPTER *, APCLI_ENTRY &);
// Sets the modes of open links anew, after their band has started with others.
void renew_modes_of_links(VSMP_ADAPTER *);
int ApCli_VirtualIF_Open(NetDevice *); // what the kernel calls
int ApCli_VirtualIF_Close(NetDevice *);

// --- connecting --------------------------------------------------------------------------------------------------
void ApCliIfUp(VSMP_ADAPTER *); // every open link that is enabled and not connected begins to join
// Disconnects the links that are disabled or held (LinkHold), and waits until they are down. Never on the management
// task, which disconnects them.
void ApCliIfDown(VSMP_ADAPTER *);

class LinkHold { // disconnects a link, and keeps it from joining until the hold ends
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
// FALSE: the frame is dropped. This driver has sent it, and the root access point repeats it.
int ApCliHandleRxBroadcastFrame(VSMP_ADAPTER *, RX_BLK *, MAC_TABLE_ENTRY *);
// True: a link or repeater client of this driver has sent this group frame, and the root access point repeats it.
bool is_echo(VSMP_ADAPTER *, const NetDevice *, const u8 *source);
// True: repeater clients use their hosts' own addresses (MACRepeaterOuiMode=1).
bool clients_are_called_like_hosts(const VSMP_ADAPTER *);
// The host with this address is at the root access point: its frame came over a link. If it was a station of ours, it
// has left without a farewell. Its entry is marked (IsNextDoor), and its repeater client ends.
void notice_who_is_next_door(VSMP_ADAPTER *, const u8 *source);
