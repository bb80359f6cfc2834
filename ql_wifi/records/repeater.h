// Stations behind a client link that have an address of their own toward the root access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct REPT_CLI_ENTRY {
    u8 CliInUse, CliValid;
    u8 RootWcid;          // the client's station entry
    u8 FakeMac[ADDR_LEN]; // its address toward the root access point
};
