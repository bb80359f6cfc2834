// Frames to the 802.1X daemon, which receives them from the network device of the BSS.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

constexpr u8 DOT1X_CMD_STATION_REMOVED = 0;

// Sends a command (DOT1X_CMD_*) about the station to the daemon. If the station is null, the command is about the main
// BSS.
void DOT1X_InternalCmdAction(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, u8 command);
// Requests the daemon to begin the station's 802.1X authentication.
void DOT1X_EapTriggerAction(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

bool uses_dot1x(const VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // True: the daemon authenticates this station
