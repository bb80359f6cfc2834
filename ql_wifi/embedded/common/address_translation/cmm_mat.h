// Address translation for the hosts behind a client link.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct AP_CFG;
struct VSMP_ADAPTER;

constexpr u32 MAT_REPEATER_CLIENT = 64; // interface index of the repeater's first client; below it are the links

int MATPktRxNeedConvert(VSMP_ADAPTER *, NetDevice *);
// Changes it in place. TRUE: an echo of our own frame, which the caller drops.
int MATEngineRxHandle(VSMP_ADAPTER *, NDIS_PACKET *);
void MATEngineExit(VSMP_ADAPTER *);
// A translated copy to send instead, or null when the packet goes as it now is. The caller frees what it passed in.
NDIS_PACKET *MATEngineTxHandle(VSMP_ADAPTER *, NDIS_PACKET *, u32 if_index);
void MATEngineInit(VSMP_ADAPTER *); // without memory no frame is translated

bool renames_hosts(const AP_CFG &); // true: repeater clients have addresses of their own
// Puts a host's own address back into a DHCP answer for its repeater client. "udp" is the whole answer from its UDP
// header on. False: the answer is for no repeater client.
bool name_host_in_dhcp(VSMP_ADAPTER *, std::span<u8> udp);
