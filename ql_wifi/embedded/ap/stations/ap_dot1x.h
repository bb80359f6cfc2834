// What the daemon that authenticates by 802.1X is told.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

constexpr u8 DOT1X_DISCONNECT_ENTRY = 0;
int DOT1X_InternalCmdAction(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, u8 cmd); // 1: handed over
