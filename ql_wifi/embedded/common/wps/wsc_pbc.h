// WPS by push button on a client link. The link scans for the one access point whose push button was pressed, switches
// the band to its channel, and joins it. If the access point has sent several credentials, the link tries them in turn.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct APCLI_ENTRY;

// Opens the link's WPS window, and starts the scan for an access point whose push button was pressed. The caller has
// incremented the link's "Holds", so that the link joins no other network meanwhile.
void WscPushPBCAction(VSMP_ADAPTER *, WSC_CTRL *);

// Handlers of the link's timers: WscPBCTimer, WscScanTimer and WscProfileRetryTimer.
void WscPBCTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscScanTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscProfileRetryTimeout(VSMP_ADAPTER *, WSC_CTRL *);

// Queues a switch of the link's band to the channel of the network that a WPS scan has found. Fails if there is
// no memory for the request.
Status switch_to_wps_channel(VSMP_ADAPTER *, APCLI_ENTRY &, u8 channel);
// Called every two seconds. If the WPS window has closed without a network, switches the band back to HomeChannel, the
// channel that it had before WPS.
void restore_channel_if_wps_ended(VSMP_ADAPTER *, APCLI_ENTRY &);
