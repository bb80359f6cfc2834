// Where the driver finds the chip's station table.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_CTRL {
    u32 wtbl_base_addr; // offset in the register window
    u16 wtbl_entry_size;
    u8 wtbl_entry_cnt; // number of entries; 0 before initialisation
};

struct MacControl {
    MAC_CTRL mac_ctrl;
};
