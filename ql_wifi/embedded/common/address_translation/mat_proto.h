// The interface between address translation (cmm_mat.cpp) and the protocols that it supports: IPv4, ARP, PPPoE and
// IPv6. Also contains functions that these protocols share.
#pragma once

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/records/mat.h"

struct REPT_CLI_ENTRY;

struct MAT_PROTO_HANDLE {
    bool (*init)(MAT_CFG *);
    // Stores which host has sent a frame to the root access point, and changes the payload if the protocol needs it: in
    // an ARP message, the address of the link or repeater client (`own`) replaces the host's MAC address. l3_at: offset
    // of the layer 3 header. Returns null if the frame itself can be sent. Otherwise returns a copy: the caller sends
    // the copy, and frees the frame.
    NDIS_PACKET *(*tx)(MAT_CFG *, NDIS_PACKET *, u32 l3_at, const u8 *own);
    // Returns the new destination address of a frame from the root access point: the address of the host that the frame
    // is for. For a group frame or an unknown host, returns a group address. Null: the frame keeps its destination
    // address.
    const u8 *(*rx)(MAT_CFG *, NDIS_PACKET *, u32 l3_at);
    bool (*exit)(MAT_CFG *);
};

extern const MAT_PROTO_HANDLE MATProtoIPHandle, MATProtoARPHandle, MATProtoPPPoEDisHandle, MATProtoPPPoESesHandle,
    MATProtoIPv6Handle;

// Returns the repeater client to whose address the frame was sent. The frame is then for this client's host, even if
// the translation tables contain another host. Null: the frame was sent to the link's own address.
const REPT_CLI_ENTRY *find_receiving_repeater_client(VSMP_ADAPTER *, NDIS_PACKET *);

inline std::span<u8> bytes_of(const NDIS_PACKET *pkt) { return {pkt->data, pkt->len - pkt->data_len}; }
inline FrameView view_of(const NDIS_PACKET *pkt) { return {bytes_of(pkt)}; }
inline const u8 *source_address_of(const NDIS_PACKET *pkt) { return pkt->data + ADDR_LEN; }

inline bool is_zero(std::span<const u8> bytes)
{
    return std::ranges::all_of(bytes, [](u8 byte) { return byte == 0; });
}
inline bool is_valid_unicast_address(const u8 *addr) { return !(addr[0] & 1) && !is_zero({addr, ADDR_LEN}); }

// These four functions print a table. bucket: index of the only slot to print, or -1 for all slots.
void dumpIPMacTb(const MAT_CFG *, int bucket);
void dumpSesMacTb(const MAT_CFG *, int bucket);
void dumpUidMacTb(const MAT_CFG *, int bucket);
void dumpIPv6MacTb(const MAT_CFG *, int bucket);
