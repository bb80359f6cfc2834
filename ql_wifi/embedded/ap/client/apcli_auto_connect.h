// Automatic connect: a scan finds the networks of the wanted name, and the link tries one after the other.
#pragma once

#include "ql_wifi/records/apcli.h"

int ApCliAutoConnectExec(VSMP_ADAPTER *, WDEV *);           // a scan for this link has ended. TRUE: a network is tried
void ApCliSwitchCandidateAP(VSMP_ADAPTER *, WDEV *);        // the last one failed
int start_automatic_connect(VSMP_ADAPTER *, APCLI_ENTRY &); // FALSE: no scan can begin

CANDIDATE candidate_of(const BSS_ENTRY &);
// The link and the BSSs of its band take up the network's width. TRUE: then they have to go to its channel.
int ApCliAutoConnectBWAdjust(VSMP_ADAPTER *, WDEV *, const CANDIDATE *);
