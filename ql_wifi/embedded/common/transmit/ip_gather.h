// Datagrams cut by the network stack: their fragments are held until all are there, and leave together or not at all.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct TR_ENTRY;

bool is_ip_fragment(const NDIS_PACKET *); // of IPv4, in an Ethernet frame

enum : int {
    IP_GATHER_TAKEN = 0, // held, or queued with the others
    IP_GATHER_DROPPED = 1,
    IP_GATHER_NONE = 2, // no fragment: the packet is still the caller's
};
int vsmp_IpAssembleHandle(VSMP_ADAPTER *, TR_ENTRY *, NDIS_PACKET *, u8 que_idx);
void ip_gather_free_fragments(VSMP_ADAPTER *, u8 wcid); // frees what is held for a station; WCID_NONE: for all
