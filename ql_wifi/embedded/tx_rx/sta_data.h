// Checks data frames that a client link received from its root access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct RX_BLK;
struct WDEV;

int sta_rx_pkt_allow(VSMP_ADAPTER *, RX_BLK *);
bool sta_rx_fwd_hnd(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *);
