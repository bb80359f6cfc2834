// Address translation for those behind a client link.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct AP_CFG;
struct VSMP_ADAPTER;

constexpr u32 MAT_REPEATER_CLIENT = 64; // interface index of the repeater's first client; below it are the links

int MATPktRxNeedConvert(VSMP_ADAPTER *, NetDevice *);
int MATEngineRxHandle(VSMP_ADAPTER *, NDIS_PACKET *); // in place. TRUE: it is an echo of our own, and for nobody
void MATEngineExit(VSMP_ADAPTER *);
// A translated copy to send instead, or null when the packet goes as it now is. The caller frees what it passed in.
NDIS_PACKET *MATEngineTxHandle(VSMP_ADAPTER *, NDIS_PACKET *, u32 if_index);
void MATEngineInit(VSMP_ADAPTER *); // without memory no frame is translated

bool renames_hosts(const AP_CFG &); // its repeater's clients have names of their own
// A whole DHCP answer, from its UDP header on, that names a client of the repeater: it names the host behind that one
// again. False: it names nobody's.
bool name_host_in_dhcp(VSMP_ADAPTER *, std::span<u8> udp);
