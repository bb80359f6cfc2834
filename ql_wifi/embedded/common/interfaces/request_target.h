// Which interface a command or an ioctl means.
#pragma once

#include "ql_wifi/records/netdev.h"
#include "ql_wifi/records/wdev.h"

struct MBSS_ENTRY;
struct APCLI_ENTRY;
struct WSC_CTRL;

// Finds the interface and notes it in the OS record, for the functions below. 0 or -T_...
int VSMP_AP_IoctlPrepare(VSMP_ADAPTER *, IOCTL_TARGET_QUERY *);

// The network or the client link of the request that is being served; the other one is null.
MBSS_ENTRY *bss_of_request(VSMP_ADAPTER *);
APCLI_ENTRY *link_of_request(VSMP_ADAPTER *);
// For commands of a client link that mean the network of its number.
MBSS_ENTRY *bss_with_index_of_request(VSMP_ADAPTER *);
WDEV *wdev_of_request(VSMP_ADAPTER *);    // the interface of either
WSC_CTRL *wsc_of_request(VSMP_ADAPTER *); // its protected setup
