// What the 802.1X daemon asks for and hands over. The request is for a BSS, and its buffer is the daemon's.
#pragma once

#include "ql_wifi/records/netdev.h"

// Servers and names of this BSS and of those with a higher index.
void Dot1xIoctlQueryRadiusConf(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
void Dot1xIoctlRadiusData(VSMP_ADAPTER *, IOCTL_REQ_DATA *);    // a frame for a station
void Dot1xIoctlAddWPAKey(VSMP_ADAPTER *, IOCTL_REQ_DATA *);     // a station's PMK, or a WEP key
void Dot1xIoctlStaticWepCopy(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // a station gets the BSS's WEP keys
