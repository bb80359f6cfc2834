// Which stations a BSS lets in, by their address.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int ApCheckAccessControlList(VSMP_ADAPTER *, const u8 *addr, u8 bss_idx); // TRUE: it may join
void ApUpdateAccessControlList(VSMP_ADAPTER *, u8 bss_idx); // sends away stations that the list no longer admits
