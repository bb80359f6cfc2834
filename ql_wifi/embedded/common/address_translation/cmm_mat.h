// MAC address translation (MAT) for the hosts behind a client link. In frames to the root access point, the address of
// the link or of a repeater client replaces the host's MAC address. Frames from there get the host's address back. The
// private command "show matinfo" prints the tables.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct AP_CFG;
struct VSMP_ADAPTER;

constexpr u32 MAT_REPEATER_CLIENT = 64; // if_index of the first repeater client; client links have smaller indexes

int MATPktRxNeedConvert(VSMP_ADAPTER *, NetDevice *);
// Replaces the destination MAC address of a packet from a client link by the address of its host. TRUE: the caller must
// drop the packet. It is a unicast copy of a group frame, and either this driver has sent the frame itself, or another
// link receives it, too.
int MATEngineRxHandle(VSMP_ADAPTER *, NDIS_PACKET *);
void MATEngineExit(VSMP_ADAPTER *);
// Translates a packet to the root access point, except for the source address in its Ethernet header, which the caller
// replaces. Returns a copy to send instead of the packet; the caller then frees the packet. Null: the packet itself is
// sent, perhaps with changes.
NDIS_PACKET *MATEngineTxHandle(VSMP_ADAPTER *, NDIS_PACKET *, u32 if_index);
// Allocates the tables. If memory is short, frames stay untranslated until a later call succeeds.
void MATEngineInit(VSMP_ADAPTER *);

bool uses_repeater_client_addresses(const AP_CFG &); // true: repeater clients have other MAC addresses than their hosts
// Puts the host's own MAC address into a DHCP reply that contains the address of its repeater client. "udp" is the
// reply from its UDP header on. The caller updates the UDP checksum. False: the reply is for no repeater client.
bool restore_host_mac_in_dhcp_reply(VSMP_ADAPTER *, std::span<u8> udp);
