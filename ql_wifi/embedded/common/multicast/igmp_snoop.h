// Who listens to which multicast group.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void IgmpGroupDelMembers(VSMP_ADAPTER *, const u8 *addr, WDEV *, u8 wcid); // the chip keeps them by itself
void MulticastFilterTableInit(VSMP_ADAPTER *);
void MultiCastFilterTableReset(VSMP_ADAPTER *);
