// Automatic connect: a scan finds the networks of the wanted name, and the link tries one after the other.
#pragma once

#include "ql_wifi/records/apcli.h"

// A scan for this link has ended: the link tries the strongest network that fits. FALSE: it has no automatic connect.
int ApCliAutoConnectExec(VSMP_ADAPTER *, WDEV *);
// The network that the link tried has failed: the link tries the next one.
void ApCliSwitchCandidateAP(VSMP_ADAPTER *, WDEV *);
int start_auto_connect_scan(VSMP_ADAPTER *, APCLI_ENTRY &); // FALSE: no scan can begin

// True: the link is disabled while a scan looks for its network. Code that ends the scan early has to enable it.
inline bool is_disabled_by_scan(const APCLI_ENTRY &link) { return link.ScanPending && link.ApCliAutoConnectRunning; }
// Called every other second. Lets the link try the networks found once its scan has ended, also if a new channel or a
// network that closed has cut the scan short.
void continue_auto_connect_after_scan(VSMP_ADAPTER *, APCLI_ENTRY &);
void cancel_auto_connect_scan(VSMP_ADAPTER *, APCLI_ENTRY &); // the link's device closes, and the scan ends

CANDIDATE make_root_ap_candidate(const BSS_ENTRY &);
// Adapts the width of the link, and of the networks on its band, to a network that it wants to join. TRUE: the width or
// the channel differs, and the caller has to move the band to the network's channel.
int ApCliAutoConnectBWAdjust(VSMP_ADAPTER *, WDEV *, const CANDIDATE *);
// Widens the networks of the band that were narrowed for this link.
void restore_bss_widths(VSMP_ADAPTER *, const APCLI_ENTRY &);
