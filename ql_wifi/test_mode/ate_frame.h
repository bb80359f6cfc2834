// Builds the test frame of a band: TX descriptor, 802.11 header and payload in the band's buffer.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

// 802.11 header of a band's test frames until a command changes the header
extern const u8 TemplateFrame[ATE_HEADER_LEN];

// Builds the band's test frame from the settings of the band. Returns an error if the band has no buffer or no
// interface, if the length is invalid, or if a firmware command for the rate fails.
Status QL_ATEGenPkt(VSMP_ADAPTER *, u8 band);
Status ql_ate_mcs32_handle(VSMP_ADAPTER *, u8 wcid, u8 bw);

// The next two functions are for test frames with the duration PktTxTime. ql_ate_get_txlen_by_pkt_tx_time() returns
// their length in bytes, or 0 for an unknown PHY mode. ql_ate_get_hlen_by_pkt_tx_time() returns which header and
// aggregation a frame of this length needs.
u32 ql_ate_get_txlen_by_pkt_tx_time(const ATE_BAND_INFO &);
struct ATE_FRAME_KIND {
    u8 HdrLen;
    u8 NeedQos, NeedAmsdu, NeedAmpdu;
};
ATE_FRAME_KIND ql_ate_get_hlen_by_pkt_tx_time(const ATE_BAND_INFO &, u32 length);
u8 ant_to_spe_idx(u32 paths); // returns the index of the spatial extension for a mask of TX paths
