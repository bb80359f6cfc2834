// Collects the fragments of IPv4 datagrams that are to be sent. When a datagram is complete, all its fragments are
// queued together. An incomplete datagram is dropped.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct TR_ENTRY;

bool is_ip_fragment(const NDIS_PACKET *); // True: the Ethernet frame contains a fragment of an IPv4 datagram

enum : int {
    IP_GATHER_TAKEN = 0, // the packet is held, or was queued together with the datagram's other fragments
    IP_GATHER_DROPPED = 1,
    IP_GATHER_NONE = 2, // the packet is not collected, and the caller keeps it
};
int vsmp_IpAssembleHandle(VSMP_ADAPTER *, TR_ENTRY *, NDIS_PACKET *, u8 que_idx);
// Frees the fragments that are held for a station. WCID_NONE: for all stations.
void ip_gather_free_fragments(VSMP_ADAPTER *, u8 wcid);
