// Functions that begin or end a WPS exchange with one peer, or close the WPS window in which peers may begin an
// exchange. Exchanges end, for example, after the last message, after a timeout, and when the user closes the WPS
// window.
#pragma once

#include "ql_wifi/records/wsc.h"

struct APCLI_ENTRY;
struct VSMP_ADAPTER;

// Sets our role in a new WPS exchange (WscActionMode). Also clears the state of the last exchange that was relayed to
// an external registrar.
void begin_wps_exchange(WSC_CTRL *, u32 role);
// Clears the role, the peer and the fragments of the WPS exchange with a station or root access point, and stops
// EapolTimer and M2DTimer. Does not end the exchange in which an external registrar configures this access point.
void clear_wps_exchange(WSC_CTRL *);
// Ends the WPS exchange. A BSS also sends EAP-Failure to the station, and deauthenticates it. An unconfigured BSS that
// has already sent M8 applies the settings of M8 instead, because the station may have them, too.
void abort_wps_exchange(VSMP_ADAPTER *, WSC_CTRL *);
// Ends the WPS exchange with a peer that is no longer in the station table.
void handle_wps_peer_left(VSMP_ADAPTER *, WSC_CTRL *);
// Ends the exchange in which an external registrar configures this access point. Does nothing before the registrar has
// sent M2, even if our M1 was already sent.
void end_external_registrar_exchange(WSC_CTRL *);
// True: M8, which contains the key, was sent to the station, and the station has not responded yet.
bool awaits_response_to_m8(const WSC_CTRL &);
// Clears the PIN of the WPS window. Also marks the PIN as disclosed (WscPinFailed) if a station may have learned it in
// this exchange: the PIN is then refused.
void discard_wps_pin_and_mark_disclosed(WSC_CTRL *);

// Both functions close the WPS window, and deselect the external registrar. A client link then no longer avoids the
// access point with which the last join failed. close_wps_window() also updates the beacon.
void close_wps_window_keep_beacon(WSC_CTRL *);
void close_wps_window(VSMP_ADAPTER *, WSC_CTRL *);
// Closes the WPS window after a successful WPS exchange, even if the station's last response got lost. After a push
// button, also closes the push button windows of the card's other BSSs: one press admits one station.
void close_wps_windows_after_success(VSMP_ADAPTER *, WSC_CTRL *);

// Queues a command: the client link leaves the association that it used for WPS, and joins a network again. False: the
// command could not be queued.
bool WscApCliLinkDown(VSMP_ADAPTER *, const WSC_CTRL &);
// Disconnects the client link, which then joins a network again. May sleep.
void disconnect_link_for_rejoin(VSMP_ADAPTER *, APCLI_ENTRY &);
