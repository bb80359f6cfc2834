// Requests of the 802.1X daemon, which it sends as ioctls for a BSS: read the RADIUS settings, send a frame to a
// station, and store keys. The request's data is a buffer of the daemon.
#pragma once

#include "ql_wifi/records/netdev.h"

// Copies the RADIUS settings of the request's BSS, and of all BSSs with a higher index, to the daemon. With one profile
// for each band, each band has its own daemon: a request for BSS 0 returns only the BSSs of the first profile.
void Dot1xIoctlQueryRadiusConf(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
void Dot1xIoctlRadiusData(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // sends a frame of the daemon to a station
void Dot1xIoctlAddWPAKey(VSMP_ADAPTER *, IOCTL_REQ_DATA *);  // stores a station's PMK, or installs a WEP key
// Copies the WEP keys of the BSS to a station's record, and installs the default key. The station's port opens when the
// chip has this key.
void Dot1xIoctlStaticWepCopy(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
