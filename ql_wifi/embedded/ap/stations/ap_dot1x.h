// Frames to the 802.1X daemon: it listens on the BSS's network device.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

constexpr u8 DOT1X_CMD_STATION_REMOVED = 0;

// Without a station, the command is for the main BSS as a whole. 1: the daemon gets it. 0: there was no packet, or the
// BSS has no device.
int DOT1X_InternalCmdAction(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, u8 command);
int DOT1X_EapTriggerAction(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // asks the daemon to begin the station's log-in

bool uses_dot1x(const VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // the daemon logs this station in
