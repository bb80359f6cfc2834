// MAC address translation (MAT) for the hosts behind a client link. In frames to the root access point, the address of
// the link or of a repeater client replaces the host's MAC address. Frames from there get the host's address back. The
// private command "show matinfo" prints the tables.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct AP_CFG;
struct VSMP_ADAPTER;

constexpr u32 MAT_REPEATER_CLIENT = 64; // if_index of the first repeater client; client links have smaller indexes

bool MATPktRxNeedConvert(VSMP_ADAPTER *, NetDevice *);
// Replaces the destination MAC address of a packet that a client link has received by the address of the host behind
// the link. If the host is unknown, or if the packet is a unicast copy of a group frame, the new address is a group
// address. True: the caller must drop the packet. Only packets that would get a group address are dropped: if this
// driver has sent the packet itself, or if another client link forwards the group frames.
bool MATEngineRxHandle(VSMP_ADAPTER *, NDIS_PACKET *);
void MATEngineExit(VSMP_ADAPTER *);
// Prepares the payload of a packet that is sent to the root access point: for example, replaces the host's MAC address
// in an ARP message. Reads the host's address from the Ethernet header, so the caller replaces it there only
// afterwards. Returns null if the caller can send the packet itself. Otherwise returns a copy: the caller sends the
// copy, and frees the packet.
NDIS_PACKET *MATEngineTxHandle(VSMP_ADAPTER *, NDIS_PACKET *, u32 if_index);
// Allocates the tables with the hosts' addresses. If memory is short, frames stay untranslated until a later call
// succeeds.
void MATEngineInit(VSMP_ADAPTER *);

// True: the repeater is enabled, and its clients have other MAC addresses than their hosts.
bool uses_repeater_client_addresses(const AP_CFG &);
// Puts the host's own MAC address into a DHCP reply that contains the address of its repeater client. udp: the UDP
// datagram with its header. The caller updates the UDP checksum. False: the reply is for no repeater client.
bool restore_host_mac_in_dhcp_reply(VSMP_ADAPTER *, std::span<u8> udp);
