// Tables and texts that tools read, and answers to the 802.1X daemon about stations. Answers go into the request's
// buffer; a request that is refused leaves it as it was.
#pragma once

#include "ql_wifi/records/netdev.h"

void VSMPAPGetAssoMacTable(VSMP_ADAPTER *, IOCTL_REQ_DATA *);   // the associated stations, as text
void VSMPIoctlQueryStaAid(VSMP_ADAPTER *, IOCTL_REQ_DATA *);    // of the address in the buffer
void VSMPIoctlSetIdleTimeout(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // of the station in the buffer
void VSMPIoctlAddPMKIDCache(VSMP_ADAPTER *, IOCTL_REQ_DATA *);  // a station that logged in by another access point
int VSMPIoctlStatistics(VSMP_ADAPTER *, IOCTL_REQ_DATA *);      // "stat"
int VSMPAPIoctlE2PROM(VSMP_ADAPTER *, IOCTL_REQ_DATA *);        // "e2p": words to read or to write, or all
int VSMPIoctlQueryBaTable(VSMP_ADAPTER *, IOCTL_REQ_DATA *);    // block-ack agreements
