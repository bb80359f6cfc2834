// Address translation for the hosts behind a client link.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct AP_CFG;
struct VSMP_ADAPTER;

constexpr u32 MAT_REPEATER_CLIENT = 64; // interface index of the repeater's first client; below it are the links

int MATPktRxNeedConvert(VSMP_ADAPTER *, NetDevice *);
// Puts the host's address into a packet that came over a link. TRUE: the packet is dropped. It is a group frame that we
// have sent ourselves, or that comes over another link, too.
int MATEngineRxHandle(VSMP_ADAPTER *, NDIS_PACKET *);
void MATEngineExit(VSMP_ADAPTER *);
// A translated copy to send instead, or null when the packet goes as it now is. The caller frees what it passed in.
NDIS_PACKET *MATEngineTxHandle(VSMP_ADAPTER *, NDIS_PACKET *, u32 if_index);
void MATEngineInit(VSMP_ADAPTER *); // without memory no frame is translated

bool uses_repeater_client_addresses(const AP_CFG &); // true: repeater clients have addresses of their own
// Puts a host's own address back into a DHCP answer for its repeater client. "udp" is the whole answer from its UDP
// header on. False: the answer is for no repeater client.
bool restore_host_mac_in_dhcp_reply(VSMP_ADAPTER *, std::span<u8> udp);
