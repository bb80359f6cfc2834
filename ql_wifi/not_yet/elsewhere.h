// Functions of files that stand but do not have them yet.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int AsicSetReptFuncEnable(VSMP_ADAPTER *, u8 enable); // hw_ctrl/cmm_asic.h
