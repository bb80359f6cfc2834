// Automatic connect: a scan finds the networks of the wanted name, and the link tries one after the other.
#pragma once

#include "ql_wifi/records/apcli.h"

int ApCliAutoConnectExec(VSMP_ADAPTER *, WDEV *);           // a scan for this link has ended. TRUE: a network is tried
void ApCliSwitchCandidateAP(VSMP_ADAPTER *, WDEV *);        // the last one failed
int start_automatic_connect(VSMP_ADAPTER *, APCLI_ENTRY &); // FALSE: no scan can begin

// Until the scan ends. Whoever ends it early enables the link.
inline bool is_disabled_by_search(const APCLI_ENTRY &link) { return link.ScanPending && link.ApCliAutoConnectRunning; }
void notice_end_of_search(VSMP_ADAPTER *, APCLI_ENTRY &); // by a new channel, or a BSS that closed
void give_up_search(VSMP_ADAPTER *, APCLI_ENTRY &);       // its device closes

CANDIDATE candidate_of(const BSS_ENTRY &);
// The link and the BSSs of its band take up the network's width. TRUE: then they have to go to its channel.
int ApCliAutoConnectBWAdjust(VSMP_ADAPTER *, WDEV *, const CANDIDATE *);
void give_width_back(VSMP_ADAPTER *, const APCLI_ENTRY &); // to BSSs that were narrow for this link's sake
