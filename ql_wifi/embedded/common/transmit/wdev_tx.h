// The way down for packets of the network stack. Each is taken, whatever becomes of it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

int check_if_fragment(WDEV *, const NDIS_PACKET *); // TRUE: too long for one frame
int VSMPSendPackets(WDEV *, NDIS_PACKET *);
int wdev_tx_pkts(VSMP_ADAPTER *, NDIS_PACKET **, u32 count, WDEV *);
