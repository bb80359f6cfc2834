// Which card is this, and how are its network devices called?
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u32 get_dev_config_idx(VSMP_ADAPTER *);                       // 0 to 2, 3 for a card that is not listed
const char *get_dev_name_prefix(VSMP_ADAPTER *, u32 if_type); // null when there is none: create no device then
