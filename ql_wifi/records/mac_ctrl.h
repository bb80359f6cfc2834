// Where the driver finds the chip's station table.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_CTRL {
    u32 wtbl_base_addr; // offset of the station table in the chip's register window
    u16 wtbl_entry_size;
    u8 wtbl_entry_cnt; // number of entries in the station table; 0: the driver has not initialised this record yet
};

struct MacControl {
    MAC_CTRL mac_ctrl;
};
