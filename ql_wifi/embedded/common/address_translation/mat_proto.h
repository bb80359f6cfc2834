// What the engine asks of a protocol, and what protocols share.
#pragma once

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/records/mat.h"

struct REPT_CLI_ENTRY;

struct MAT_PROTO_HANDLE {
    int (*init)(MAT_CFG *);
    // Learns and rewrites a frame toward the root access point, which will come from "own". Null: it goes as it stands
    // now. Else a copy to send instead; the caller frees what it passed in.
    NDIS_PACKET *(*tx)(MAT_CFG *, NDIS_PACKET *, u32 l3_at, const u8 *own);
    // The address of the host that gets a frame which came to the link. Null: the frame stays as it is.
    const u8 *(*rx)(MAT_CFG *, NDIS_PACKET *, u32 l3_at);
    int (*exit)(MAT_CFG *);
};

extern const MAT_PROTO_HANDLE MATProtoIPHandle, MATProtoARPHandle, MATProtoPPPoEDisHandle, MATProtoPPPoESesHandle,
    MATProtoIPv6Handle;

// The repeater client to whose address a frame came. The frame is then for its host, whatever the tables say. Null: it
// came to the link's own address.
const REPT_CLI_ENTRY *find_receiving_repeater_client(VSMP_ADAPTER *, NDIS_PACKET *);

inline std::span<u8> bytes_of(const NDIS_PACKET *pkt) { return {pkt->data, pkt->len - pkt->data_len}; }
inline FrameView view_of(const NDIS_PACKET *pkt) { return {bytes_of(pkt)}; }
inline const u8 *source_address_of(const NDIS_PACKET *pkt) { return pkt->data + ADDR_LEN; }

inline bool is_zero(std::span<const u8> bytes)
{
    return std::ranges::all_of(bytes, [](u8 byte) { return byte == 0; });
}
inline bool is_valid_unicast_address(const u8 *addr) { return !(addr[0] & 1) && !is_zero({addr, ADDR_LEN}); }

void dumpIPMacTb(const MAT_CFG *, int bucket); // -1: all
void dumpSesMacTb(const MAT_CFG *, int bucket);
void dumpUidMacTb(const MAT_CFG *, int bucket);
void dumpIPv6MacTb(const MAT_CFG *, int bucket);
