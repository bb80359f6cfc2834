// How an exchange with one peer ends, and how a run ends, in which peers may come. Exchanges end where their last
// message arrives (wsc_exchange.cpp, wsc_roles.cpp), and by these functions, which use those below:
// - WscStop (wsc.h): the owner or the daemon stops a run, and the exchange in it
// - WscTimeOutProcess (wsc_timeout.h): the peer of an exchange has fallen silent
// - finish_relayed_wps (wsc_daemon.cpp): a station has its settings from the daemon's registrar
#pragma once

#include "ql_wifi/records/wsc.h"

struct APCLI_ENTRY;
struct VSMP_ADAPTER;

void clear_wps_exchange(WSC_CTRL *);                   // clears its peer, timers and fragments
void abort_wps_exchange(VSMP_ADAPTER *, WSC_CTRL *);   // also tells the station that it has failed
void handle_wps_peer_left(VSMP_ADAPTER *, WSC_CTRL *); // the peer of the exchange has no entry any more
void end_daemon_exchange(WSC_CTRL *);                  // ends the exchange with the daemon's registrar
// True: message 8, which brings the key, has been sent to the station, and its answer is still to come.
bool awaits_response_to_m8(const WSC_CTRL &);
// The run's PIN no longer counts: a station that failed to prove that it knows the PIN may have learned it.
void discard_wps_pin(WSC_CTRL *);

void clear_wps_window(WSC_CTRL *);                 // neither we nor the daemon wait for a peer any more
void close_wps_window(VSMP_ADAPTER *, WSC_CTRL *); // also updates the beacon
// Also ends the runs that the same pushed button began on other networks: one push is for one guest.
void close_wps_windows_after_success(VSMP_ADAPTER *, WSC_CTRL *);

// The link leaves its setup association, for another one or for its own network. False: no memory for the command.
bool WscApCliLinkDown(VSMP_ADAPTER *, const WSC_CTRL &);
void disconnect_link_for_rejoin(VSMP_ADAPTER *, APCLI_ENTRY &); // takes the link down, and lets it join anew. May sleep
