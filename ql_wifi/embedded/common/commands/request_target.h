// Finds the interface to which a private command or an ioctl applies.
#pragma once

#include "ql_wifi/records/netdev.h"
#include "ql_wifi/records/wdev.h"

struct MBSS_ENTRY;
struct APCLI_ENTRY;
struct WSC_CTRL;

// Finds the interface of a request, and stores it in OS_HANDLE for the functions below. Returns 0 or a negative error
// number.
int VSMP_AP_IoctlPrepare(VSMP_ADAPTER *, IOCTL_TARGET_QUERY *);

// bss_of_request() and link_of_request() return the BSS or the client link to which the current request applies.
// bss_of_request() returns null for a request to a client link, and link_of_request() for a request to a BSS.
MBSS_ENTRY *bss_of_request(VSMP_ADAPTER *);
APCLI_ENTRY *link_of_request(VSMP_ADAPTER *);
// Returns the BSS with the same index as the request's interface. A few commands use this BSS even if they are sent to
// a client link.
MBSS_ENTRY *bss_with_index_of_request(VSMP_ADAPTER *);
WDEV *wdev_of_request(VSMP_ADAPTER *);    // returns the WDEV of the BSS or client link
WSC_CTRL *wsc_of_request(VSMP_ADAPTER *); // returns the WPS data of the BSS or client link
