// Reports for tools (station table, counters, EEPROM contents and block-ack sessions), and requests of the 802.1X
// daemon about stations. Replies are copied to the request's buffer. A refused request leaves the buffer as it was.
#pragma once

#include "ql_wifi/records/netdev.h"

void VSMPAPGetAssoMacTable(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // writes a table of the associated stations, as text
// Reports the AID of the station whose address is in the buffer.
void VSMPIoctlQueryStaAid(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
// Sets the idle timeout of the station whose address is in the buffer.
void VSMPIoctlSetIdleTimeout(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
// Stores the PMK of a station that was preauthenticated through another access point.
void VSMPIoctlAddPMKIDCache(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPIoctlStatistics(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // private command "stat": reports counters, rates and RSSI
// Private command "e2p": reads or writes EEPROM words, or shows the whole EEPROM.
int VSMPAPIoctlE2PROM(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
// Reports block-ack sessions: up to 32 stations for each direction.
int VSMPIoctlQueryBaTable(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
