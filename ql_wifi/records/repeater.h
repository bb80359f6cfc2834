// Stations behind a client link that have an address of their own toward the root access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct WDEV;

constexpr u32 MAX_REPT_CLI_NUM = 32;

struct REPT_CLI_ENTRY {
    u8 CliInUse, CliValid; // allocated; connected
    u8 RootWcid;           // the client's station entry
    u8 FakeMac[ADDR_LEN];  // its address toward the root access point
    u8 RealMac[ADDR_LEN];  // and that of the station itself
    u8 CliIdx;
    WDEV *wdev; // of its link
    u32 CtrlState, SyncState, AuthState, AssocState;
};
