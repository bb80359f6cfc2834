// Index of the card, and the prefix of its network devices' names: "vn", "apcli" and others.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u32 get_dev_config_idx(VSMP_ADAPTER *); // returns the card's index, 0 to 2, or 3 if the card is not registered
// Returns the name prefix for a network device of this type. Null: the card is not registered, or the type has no
// prefix. No device can be created then.
const char *get_dev_name_prefix(VSMP_ADAPTER *, u32 if_type);
