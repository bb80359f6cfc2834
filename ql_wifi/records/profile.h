// Records of the profile files from which the configuration was read.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MULTI_PROFILE_INFO { // result of merging the profile files of both bands; all zero if the card has a single file
    u8 enable;
    u8 devname_en; // 1: the 2.4 GHz network devices have a name prefix of their own
    // pf1_num: number of BSSs in the 5 GHz file. These BSSs have the lowest indices. pf2_num: number of BSSs in the 2.4
    // GHz file.
    u8 pf1_num, pf2_num;
    u8 total;
};

struct PROFILE_SOURCE { // a profile file that was read; settings that WPS changes later are written back to it
    const char *path;   // null: no file
    u8 first_bss, bss_num;
};

struct ProfileFiles {
    MULTI_PROFILE_INFO MultiProfile;
    PROFILE_SOURCE ProfileSource[2];
};
