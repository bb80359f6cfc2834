// Client links: creates and removes their network devices, opens and closes them, and connects and disconnects the
// links.
#pragma once

#include "ql_wifi/records/netdev.h"

struct APCLI_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

// --- network devices: created when the card first opens, removed with the card -----------------------------------
void APCli_Init(VSMP_ADAPTER *, const NET_DEV_HOOK *);
void ApCli_Remove(VSMP_ADAPTER *);
// Returns the link that has this network device, or null.
APCLI_ENTRY *link_of_device(VSMP_ADAPTER *, const NetDevice *);
bool ApCli_Open(VSMP_ADAPTER *, NetDevice *); // returns false if no configured link has this network device
// Disconnects the link's repeater clients and then the link, waits for each, and releases the radio. Also ends the
// link's scan and WPS. False: no link has this network device.
bool ApCli_Close(VSMP_ADAPTER *, NetDevice *);
void start_link_interface(VSMP_ADAPTER *, APCLI_ENTRY &);

// --- connecting --------------------------------------------------------------------------------------------------
// Queues a join request for each link that is enabled, up and not connected. Queues none while the link's band is
// unavailable, while its radio is on another channel for a scan, or while its channel is being checked for radar (CAC).
void ApCliIfUp(VSMP_ADAPTER *);
// Disconnects the links that are disabled or held (ScopedLinkDisconnect), and waits until they are down. Never call it
// on the management task: that task disconnects them.
void ApCliIfDown(VSMP_ADAPTER *);

// Disconnects a link, and keeps it from joining until this object is destroyed.
class ScopedLinkDisconnect {
  public:
    ScopedLinkDisconnect(VSMP_ADAPTER *, APCLI_ENTRY &);
    ~ScopedLinkDisconnect();
    ScopedLinkDisconnect(const ScopedLinkDisconnect &) = delete;

  private:
    APCLI_ENTRY &link;
};
