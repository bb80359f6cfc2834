// Client links: their devices, and how they start and end.
#pragma once

#include "ql_wifi/records/netdev.h"

struct APCLI_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

// --- devices: made at the card's first open, and there until it goes ---------------------------------------------
void VS54xx_ApCli_Init(VSMP_ADAPTER *);
void VS54xx_ApCli_Remove(VSMP_ADAPTER *);
void APCli_Init(VSMP_ADAPTER *, const NET_DEV_HOOK *);
void ApCli_Remove(VSMP_ADAPTER *);
APCLI_ENTRY *link_of_device(VSMP_ADAPTER *, const NetDevice *); // null: it belongs to no link
int ApCli_Open(VSMP_ADAPTER *, NetDevice *);                    // FALSE: no link in use has this device
// Disconnects the link and its repeater clients, waits for that, and gives the radio back. FALSE: the device is no
// link.
int ApCli_Close(VSMP_ADAPTER *, NetDevice *);
void start_link_interface(VSMP_ADAPTER *, APCLI_ENTRY &);
// Sets the modes of open links anew, after their band has started with others.
void update_phy_modes_of_links(VSMP_ADAPTER *);
int ApCli_VirtualIF_Open(NetDevice *); // what the kernel calls
int ApCli_VirtualIF_Close(NetDevice *);

// --- connecting --------------------------------------------------------------------------------------------------
void ApCliIfUp(VSMP_ADAPTER *); // every open link that is enabled and not connected begins to join
// Disconnects the links that are disabled or held (ScopedLinkDisconnect), and waits until they are down. Never on the
// management task, which disconnects them.
void ApCliIfDown(VSMP_ADAPTER *);

class ScopedLinkDisconnect { // disconnects a link, and keeps it from joining until the hold ends
  public:
    ScopedLinkDisconnect(VSMP_ADAPTER *, APCLI_ENTRY &);
    ~ScopedLinkDisconnect();
    ScopedLinkDisconnect(const ScopedLinkDisconnect &) = delete;

  private:
    APCLI_ENTRY &link;
};
