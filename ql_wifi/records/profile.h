// Where the configuration came from.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MULTI_PROFILE_INFO { // two files, one for each band, were merged; all zero otherwise
    u8 enable;
    u8 devname_en;       // the second file's interfaces have names of their own
    u8 pf1_num, pf2_num; // BSSs of the 5 GHz file, which come first, and of the 2.4 GHz file
    u8 total;
};

struct PROFILE_SOURCE { // a file that was read. Settings of its BSSs that change later are written back to it
    const char *path;   // null: none
    u8 first_bss, bss_num;
};

struct ProfileFiles {
    MULTI_PROFILE_INFO MultiProfile;
    PROFILE_SOURCE ProfileSource[2];
};
