#include "ql_wifi/embedded/common/frames/udp_checksum.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"

u32 ones_complement_sum16(std::span<const u8> data, u32 start)
{
    u32 sum = start;
    for (u32 i = 0; i < data.size(); i += 2) {
        sum += u32(data[i]) << 8 | (i + 1 < data.size() ? data[i + 1] : 0);
        sum = (sum & 0xFFFF) + (sum >> 16);
    }
    return sum;
}

u16 VSMP_UDP_Checksum(const NDIS_PACKET *pkt)
{
    constexpr u32 addresses_at = 12, ip_header_len = 20, udp_header_len = 8;
    constexpr u8 udp_protocol = 17;
    const FrameView frame{{pkt->data, pkt->len}};
    const FrameView ip = frame.from(ETH_HEADER_LEN + (frame.get_be16(12) == ETHER_VLAN ? VLAN_TAG_LEN : 0));
    const FrameView udp = ip.from(ip_header_len);
    const u16 len = udp.get_be16(4);
    if (len < udp_header_len || !udp.has(len))
        return 0;
    u32 sum = ones_complement_sum16(ip.left.subspan(addresses_at, 8), len + udp_protocol);
    sum = ones_complement_sum16(udp.left.subspan(udp_header_len, len - udp_header_len), sum);
    sum = ones_complement_sum16(udp.left.first(udp_header_len), sum);
    return __builtin_bswap16(u16(~sum));
}
