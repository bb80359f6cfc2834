// Functions that end a WPS exchange with one peer, or close the WPS window in which peers may begin an exchange. They
// are called when the last message of an exchange arrives (wsc_exchange.cpp, wsc_roles.cpp), and by these functions:
// - WscStop (wsc.h): the user or the daemon closes the WPS window
// - WscTimeOutProcess (wsc_timeout.h): the peer of an exchange no longer responds
// - finish_relayed_wps (wsc_daemon.cpp): a station has received its settings from an external registrar
#pragma once

#include "ql_wifi/records/wsc.h"

struct APCLI_ENTRY;
struct VSMP_ADAPTER;

void clear_wps_exchange(WSC_CTRL *); // clears the peer, timers and fragments of the exchange
// Ends the WPS exchange, and sends EAP-Failure to its station. After M8, the exchange ends as after a timeout.
void abort_wps_exchange(VSMP_ADAPTER *, WSC_CTRL *);
// Ends the WPS exchange with a peer that is no longer in the station table.
void handle_wps_peer_left(VSMP_ADAPTER *, WSC_CTRL *);
void end_daemon_exchange(WSC_CTRL *); // ends the exchange with an external registrar
// True: M8, which contains the key, was sent to the station, and the station has not responded yet.
bool awaits_response_to_m8(const WSC_CTRL &);
// Clears the PIN of the WPS window. Also marks the PIN as disclosed (WscPinFailed) if a station may have learned it in
// this exchange: the PIN is then refused.
void discard_wps_pin(WSC_CTRL *);

void clear_wps_window(WSC_CTRL *);                 // closes the WPS window, and deselects the external registrar
void close_wps_window(VSMP_ADAPTER *, WSC_CTRL *); // does the same as clear_wps_window(), and updates the beacon
// Closes the WPS window after a station has completed WPS. Also closes the windows that the same push button has opened
// on other BSSs: one press is for one station.
void close_wps_windows_after_success(VSMP_ADAPTER *, WSC_CTRL *);

// Queues a command: the client link leaves the association that it used for WPS, and joins a network again. False:
// there is no memory for the command.
bool WscApCliLinkDown(VSMP_ADAPTER *, const WSC_CTRL &);
// Disconnects the client link, which then joins a network again. May sleep.
void disconnect_link_for_rejoin(VSMP_ADAPTER *, APCLI_ENTRY &);
