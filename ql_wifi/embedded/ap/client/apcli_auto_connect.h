// Automatic connect: a scan finds the networks with the wanted SSID, and the link tries them one after the other,
// beginning with the strongest.
#pragma once

#include "ql_wifi/records/apcli.h"

// Called when a scan for this link has ended. The link tries the strongest suitable network. False: automatic connect
// is off for this link.
bool ApCliAutoConnectExec(VSMP_ADAPTER *, WDEV *);
// Called when the link could not join a network. The link tries the next network that the scan has found. After the
// last network, automatic connect ends. Does nothing while the link's WPS window is open: if WPS fails, the link goes
// on with the same network.
void ApCliSwitchCandidateAP(VSMP_ADAPTER *, WDEV *);
// Does not start a scan while another scan runs, or while the link's WPS window is open.
void start_auto_connect_scan(VSMP_ADAPTER *, APCLI_ENTRY &);

// True: automatic connect is scanning for this link, which may be disabled meanwhile. Code that ends the scan early has
// to enable the link.
inline bool is_auto_connect_scanning(const APCLI_ENTRY &link)
{
    return link.ScanPending && link.ApCliAutoConnectRunning;
}
// Called every 2 s. If a partial scan for the link was cancelled, the link tries the networks found so far.
void continue_auto_connect_after_scan(VSMP_ADAPTER *, APCLI_ENTRY &);
// Ends the link's scan, and enables the link again. Called when the link's network device closes.
void cancel_auto_connect_scan(VSMP_ADAPTER *, APCLI_ENTRY &);

CANDIDATE make_root_ap_candidate(const BSS_ENTRY &);
// Adapts the channel width of the link, and of the BSSs on its band, to a network that the link is to join. True: the
// caller has to switch the band to the network's channel, because the band uses another channel or another width.
bool ApCliAutoConnectBWAdjust(VSMP_ADAPTER *, WDEV *, const CANDIDATE *);
// Gives the BSSs of the band their configured width again, after they were narrowed for this link.
void restore_bss_widths(VSMP_ADAPTER *, const APCLI_ENTRY &);
