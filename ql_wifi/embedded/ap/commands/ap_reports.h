// Reports for tools: station table, counters, EEPROM contents and block-ack sessions. Also the requests of the 802.1X
// daemon about stations. Replies are copied to the request's buffer. A refused request leaves the buffer as it was.
#pragma once

#include "ql_wifi/records/netdev.h"

void VSMPAPGetAssoMacTable(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // writes a table of the associated stations, as text
// Reports the AID of the station whose address is in the buffer.
void VSMPIoctlQueryStaAid(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
void VSMPIoctlSetIdleTimeout(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // sets the idle timeout of the station in the buffer
// Stores the PMK of a station that was preauthenticated through another access point.
void VSMPIoctlAddPMKIDCache(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPIoctlStatistics(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // private command "stat"
// Private command "e2p": reads or writes EEPROM words, or shows the whole EEPROM.
int VSMPAPIoctlE2PROM(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPIoctlQueryBaTable(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // reports the block-ack sessions of all stations
