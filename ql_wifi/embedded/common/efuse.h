// The chip's one-time memory as a store of the EEPROM image.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int vsmp_ee_efuse_read16(VSMP_ADAPTER *, u16 offset, u16 *value); // not 0: the eFuse does not hold it
