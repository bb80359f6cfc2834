// The chip's table of stations, and the MAC's switches.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_CTRL {       // where the station table lies
    u32 wtbl_base_addr; // in the register window
    u16 wtbl_entry_size;
    u8 wtbl_entry_cnt; // 0: not initialised
};

struct MacControl {
    MAC_CTRL mac_ctrl;
};
